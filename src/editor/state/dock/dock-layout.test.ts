import { describe, expect, it } from 'vitest'
import { copyLayoutSizes, fitSplitToRoot, layoutFits, minPanelExtent, resizeSplit } from './dock-fitting.ts'
import {
  defaultDockLayout,
  findDockSplit,
  findGroupWithPanel,
  layoutSignature,
  type DockDropTarget,
  type DockEdge,
  type DockLayout,
} from './dock-layout.ts'
import { activateTab, closePanelInLayout, dropPanel, isNoOpDrop, openPanelInLayout } from './dock-moves.ts'
import type { DockPanelId } from './dock-panels.ts'
import { validateDockLayout } from './stored-layout.ts'

const layout = defaultDockLayout(1892, 1012)
const allTabbed = () => true
const groupOf = (panel: DockPanelId, within: DockLayout = layout) => findGroupWithPanel(within, panel)!
const onto = (panel: DockPanelId, zone: DockEdge | 'center', index?: number, within?: DockLayout): DockDropTarget => ({
  kind: 'group',
  groupId: groupOf(panel, within).id,
  zone,
  ...(index !== undefined && { index }),
})
const edge = (zone: DockEdge): DockDropTarget => ({ kind: 'root', zone })
const topSizes = (within: DockLayout) => findDockSplit(within, 's-top')!.sizes.map((size) => Math.round(size * 1880))

describe('a layout', () => {
  it('starts with side columns and timeline in fixed pixels, also when there is too little room', () => {
    expect(layoutSignature(layout)).toBe('column(row([project,layer]|[viewport]|[inspector])|[timeline])')
    expect(topSizes(layout)).toEqual([312, 1280, 288])
    expect(defaultDockLayout(300, 200)).toEqual(defaultDockLayout(892, 512))
  })

  it.each<[string, DockPanelId, DockDropTarget, string]>([
    [
      'as a tab',
      'inspector',
      onto('project', 'center'),
      'column(row([project,layer,inspector]|[viewport])|[timeline])',
    ],
    [
      'between tabs',
      'inspector',
      onto('project', 'center', 1),
      'column(row([project,inspector,layer]|[viewport])|[timeline])',
    ],
    [
      'among its own tabs',
      'project',
      onto('project', 'center', 1),
      'column(row([layer,project]|[viewport]|[inspector])|[timeline])',
    ],
    [
      'beside a group',
      'layer',
      onto('viewport', 'left'),
      'column(row([project]|[layer]|[viewport]|[inspector])|[timeline])',
    ],
    [
      'below a group',
      'layer',
      onto('project', 'bottom'),
      'column(row(column([project]|[layer])|[viewport]|[inspector])|[timeline])',
    ],
    ['along an edge', 'inspector', edge('left'), 'row([inspector]|column(row([project,layer]|[viewport])|[timeline]))'],
    [
      'into a split of that direction',
      'insp:align',
      edge('top'),
      'column([insp:align]|row([project,layer]|[viewport]|[inspector])|[timeline])',
    ],
  ])('takes a panel %s', (_place, panel, target, signature) => {
    const dropped = dropPanel(layout, panel, target)
    expect(layoutSignature(dropped)).toBe(signature)
    expect(groupOf(panel, dropped).active).toBe(panel)
  })

  it.each<[string, DockPanelId, DockDropTarget]>([
    ['onto an edge of its own group', 'viewport', onto('viewport', 'left')],
    ['onto its own position', 'layer', onto('project', 'center', 1)],
    ['onto the edge where it is', 'timeline', edge('bottom')],
    ['into a group that is gone', 'layer', { kind: 'group', groupId: 'g-gone', zone: 'center' }],
  ])('stays the same object when a panel is dropped %s', (_place, panel, target) => {
    expect(dropPanel(layout, panel, target)).toBe(layout)
  })

  it('shows the tab on the left of a tab that leaves', () => {
    const three = dropPanel(layout, 'inspector', onto('project', 'center', 1))
    expect(groupOf('project', closePanelInLayout(three, 'inspector')).active).toBe('project')
    expect(groupOf('layer', dropPanel(layout, 'project', edge('left'))).active).toBe('layer')
  })

  it('gives the 3D view half of the composition, and the place back', () => {
    const opened = openPanelInLayout(layout, 'view3d')
    expect(topSizes(opened)).toEqual([312, 640, 640, 288])
    expect(topSizes(closePanelInLayout(opened, 'view3d'))).toEqual([312, 1280, 288])
    const joined = dropPanel(opened, 'view3d', onto('viewport', 'center', undefined, opened))
    expect([topSizes(joined), groupOf('view3d', joined).tabs]).toEqual([
      [312, 1280, 288],
      ['viewport', 'view3d'],
    ])
    const between = dropPanel(joined, 'inspector', onto('viewport', 'center', 1, joined))
    const shown = activateTab(between, groupOf('viewport', between).id, 'view3d')
    expect(groupOf('viewport', closePanelInLayout(shown, 'view3d')).active).toBe('viewport')
  })

  it('opens sections beside the inspector, and at the right edge without one', () => {
    expect(groupOf('insp:effects', openPanelInLayout(layout, 'insp:effects')).tabs).toEqual([
      'inspector',
      'insp:effects',
    ])
    const bare = closePanelInLayout(layout, 'inspector')
    const opened = openPanelInLayout(bare, 'insp:effects')
    expect(layoutSignature(opened)).toBe('row(column(row([project,layer]|[viewport])|[timeline])|[insp:effects])')
    expect(opened.kind === 'split' && opened.sizes).toEqual([0.75, 0.25])
    const front = openPanelInLayout(layout, 'layer')
    expect([groupOf('layer', front).active, openPanelInLayout(front, 'layer')]).toEqual(['layer', front])
  })

  it('never loses a required panel', () => {
    for (const panel of ['viewport', 'timeline', 'project', 'layer'] as const) {
      expect(closePanelInLayout(layout, panel)).toBe(layout)
    }
  })

  it('survives any series of moves whole', () => {
    let current = layout
    const panels: DockPanelId[] = ['project', 'layer', 'viewport', 'inspector', 'timeline', 'view3d', 'insp:audio']
    const zones = ['left', 'right', 'top', 'bottom', 'center'] as const
    for (let step = 0; step < 600; step++) {
      const panel = panels[(step * 5) % 7]!
      const zone = zones[(step * 3 + (step >> 3)) % 5]!
      const other = panels[(step * 11 + 3) % 5]!
      const target = zone !== 'center' && step % 4 === 0 ? edge(zone) : onto(other, zone, undefined, current)
      const moved = dropPanel(current, panel, target)
      expect(moved === current).toBe(isNoOpDrop(current, panel, target))
      current = step % 9 === 0 ? closePanelInLayout(moved, 'view3d') : moved
      // Also finds what stands twice, and what is missing.
      expect(layoutSignature(validateDockLayout(JSON.parse(JSON.stringify(current)))!)).toBe(layoutSignature(current))
    }
  })
})

describe('sizes', () => {
  const top = findDockSplit(layout, 's-top')!
  const pixels = (split: typeof top, extent: number) => split.sizes.map((size) => Math.round(size * extent))

  it('count tab bars and gaps, the widest child across and the sum along', () => {
    expect(minPanelExtent(layout, 'width', allTabbed)).toBe(240 + 280 + 220 + 12)
    expect(minPanelExtent(layout, 'height', allTabbed)).toBe(220 + 36 + 6 + 200 + 36)
    expect(minPanelExtent(layout, 'height', ({ tabs }) => tabs.length > 1)).toBe(220 + 6 + 200)
    expect([752, 751, 0].map((width) => layoutFits(layout, width, 498, allTabbed))).toEqual([true, false, true])
  })

  it('leave the difference to the composition until it would get too small', () => {
    const first = fitSplitToRoot(top, 1880, allTabbed)
    expect(first).toEqual({ ...top, sizeBasis: 1880 })
    expect(fitSplitToRoot(first, 1880.4, allTabbed)).toBe(first)
    expect(fitSplitToRoot(first, 0, allTabbed)).toBe(first)
    expect(pixels(fitSplitToRoot(first, 1480, allTabbed), 1480)).toEqual([312, 880, 288])
    // So it has its old sizes again in a large window.
    expect(fitSplitToRoot(first, 800, allTabbed)).toBe(first)
    const widened = fitSplitToRoot({ ...first, sizeBasis: 800 }, 1480, allTabbed)
    expect(pixels(widened, 1480)).toEqual([240, 1020, 220])
  })

  it('are set by proportion and can be taken from a layout of the same shape', () => {
    const resized = resizeSplit(layout, 's-top', [1, 2, 1], 900)
    expect(findDockSplit(resized, 's-top')).toMatchObject({ sizes: [0.25, 0.5, 0.25], sizeBasis: 900 })
    expect(resizeSplit(layout, 's-top', [1, 2])).toBe(layout)
    expect(copyLayoutSizes(resized, layout)).toEqual(layout)
    const shown = activateTab(resized, groupOf('layer').id, 'layer')
    expect(groupOf('layer', copyLayoutSizes(shown, layout)).active).toBe('layer')
  })
})

describe('a stored layout', () => {
  const text = JSON.stringify(layout)
  const stored = (...[part, replacement]: [string, string]) => {
    expect(text).toContain(part)
    return validateDockLayout(JSON.parse(text.replace(part, replacement)))
  }

  it.each<[string, string, string]>([
    ['repeats a panel', '"tabs":["timeline"]', '"tabs":["timeline","project"]'],
    ['names an unknown panel', '"tabs":["timeline"]', '"tabs":["timeline","__proto__"]'],
    ['holds an empty group', '"tabs":["inspector"]', '"tabs":[]'],
    ['lacks a size', '"sizes":[', '"sizes":[1,'],
    ['lacks a required panel', '"project","layer"', '"project"'],
    ['has no id', '"id":"g-left"', '"id":1'],
  ])('is refused when it %s', (_fault, part, replacement) => {
    expect(stored(part, replacement)).toBeNull()
  })

  it('is repaired where only sizes or the shown tab are wrong', () => {
    expect(validateDockLayout(JSON.parse(text))).toEqual(layout)
    expect(stored('"active":"project"', '"active":"timeline"')).toEqual(layout)
    const repaired = validateDockLayout({ ...layout, sizes: [0, 'x'], sizeBasis: -1 })
    expect(repaired).toMatchObject({ sizes: [0.5, 0.5] })
    expect(repaired).not.toHaveProperty('sizeBasis')
  })
})
