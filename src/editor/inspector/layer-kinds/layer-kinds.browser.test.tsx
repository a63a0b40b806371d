import { afterEach, beforeAll, describe, expect, it, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { defaultEffectParams } from '../../../document/effects/effect-definitions.ts'
import { EffectRegistry } from '../../../document/effects/effect-registry.ts'
import { staticProperty } from '../../../document/layers/layer-factory.ts'
import type { CameraProps, Layer, OpticalFlowProps, VideoProps } from '../../../document/records/layer-types.ts'
import type { Tracker } from '../../../document/records/tracking-types.ts'
import { installEffectCatalogue } from '../../../render/effects/catalogue/builtin-effects.ts'
import { mount, mouse, unmount } from '../../kit/testing/browser-input.ts'
import { editorStore } from '../../state/editor-store.ts'
import { actions, layerNamed, openTestComp, testLayer } from '../../state/testing/test-store.ts'
import { PropertiesPanel } from '../properties-panel/properties-panel.tsx'

beforeAll(installEffectCatalogue)
afterEach(unmount)

function show(...layers: Layer[]) {
  openTestComp(layers)
  actions.selectLayers([layers[0]!.id])
  mount(
    <div style={{ width: 340, height: 900 }}>
      <PropertiesPanel />
    </div>,
  )
}

const named = (name: string) => document.querySelector<HTMLElement>(`[aria-label^="${name}"]`)!
const click = (name: string) => mouse.click(named(name))
const isDisabled = (name: string) => (named(name) as HTMLButtonElement).disabled
const panelText = () => document.querySelector('[data-props-panel]')!.textContent

async function choose(menu: string, option: string) {
  await click(menu)
  await mouse.click(
    [...document.querySelectorAll('[role="option"]')].find(({ textContent }) => textContent === option)!,
  )
}

describe('the source text', () => {
  const contentOf = () => {
    const { props } = layerNamed('title')
    return props.type === 'text' ? props.text.content : null
  }

  it('is one undo step for what is typed in one go, which Ctrl+Z in the box takes back', async () => {
    show(testLayer('text', 'title'))
    const before = contentOf()!.value
    await click('Text content')
    await userEvent.keyboard('{Control>}a{/Control}Hello')
    expect(contentOf()!.value).toBe('Hello')
    await userEvent.keyboard('{Control>}z{/Control}')
    expect(contentOf()!.value).toBe(before)
    expect((named('Text content') as HTMLTextAreaElement).value).toBe(before)
  })

  it('shares its selection with the editor until the focus goes elsewhere', async () => {
    show(testLayer('text', 'title'))
    actions.setPropertyValue('title', 'props.text.content', 'One two')
    await click('Text content')
    await userEvent.keyboard('{Control>}a{/Control}')
    await vi.waitFor(() => expect(editorStore.getState().textEditSelection).toEqual({ start: 0, end: 7 }))
    await click('Underline')
    expect(document.activeElement).toBe(named('Text content'))
    await click('Search layer properties')
    expect(editorStore.getState().textEditLayerId).toBeNull()
  })

  it('gives what is typed over a selection one style, also where it ends like the text before', async () => {
    show(testLayer('text', 'title'))
    actions.setPropertyValue('title', 'props.text.content', '9.90\n3.10')
    for (const start of [2, 7]) actions.toggleTextStyle('title', 'bold', { start, end: start + 2 })
    await click('Text content')
    await userEvent.keyboard('{Control>}{End}{/Control}{Shift>}{Home}{/Shift}0.80')
    expect(contentOf()!.value).toBe('9.90\n0.80')
    expect(layerNamed('title').props).toMatchObject({ text: { styleRuns: [{ start: 2, end: 4 }] } })
  })

  it('is left with Escape, also with the type tool, so that the next key is a shortcut', async () => {
    show(testLayer('text', 'title'))
    actions.setActiveTool('text')
    await click('Text content')
    expect(editorStore.getState().textEditLayerId).toBe('title')
    await userEvent.keyboard('{Escape}')
    expect(editorStore.getState().textEditLayerId).toBeNull()
  })
})

it('lets a long source text grow up to where its edge was dragged last', async () => {
  show(testLayer('text', 'title'), testLayer('text', 'other'))
  for (const id of ['title', 'other']) actions.setPropertyValue(id, 'props.text.content', `${id}\n`.repeat(20))
  const height = () => named('Text content').offsetHeight
  await vi.waitFor(() => expect(height()).toBe(132))
  const { right, bottom } = named('Text content').getBoundingClientRect()
  await mouse.moveTo({ x: right - 4, y: bottom - 4 })
  await mouse.press()
  await mouse.moveBy(0, 30)
  await mouse.moveBy(0, 30)
  await mouse.release()
  const dragged = height()
  expect(dragged).toBeGreaterThan(185)
  actions.selectLayers(['other'])
  await vi.waitFor(() => expect((named('Text content') as HTMLTextAreaElement).value).toContain('other'))
  expect(height()).toBe(dragged)
})

describe('cameras', () => {
  const camera = () => (layerNamed('camera').props as { camera: CameraProps }).camera

  it('get their angle of view from the zoom, and keep their scale when the projection changes', async () => {
    show(testLayer('camera', 'camera'))
    actions.setPropertyValue('camera', 'props.camera.zoom', 500)
    await vi.waitFor(() => expect(panelText()).toContain('90.0°'))
    await choose('Camera type', 'Orthographic')
    expect(camera()).toMatchObject({ projection: 'orthographic', orthoScale: { value: 1000 } })
    expect(panelText()).not.toContain('Field of View')
  })

  it('follow a layer with their focus, until it is gone', async () => {
    show(testLayer('camera', 'camera'), testLayer('solid', 'actor'))
    await choose('Focus on object', 'actor')
    expect(camera().focusLayerId).toBe('actor')
    expect(document.querySelector(`[title^="Follows actor's anchor"]`)).not.toBeNull()
    actions.updateLayer('camera', ({ props }) => {
      if (props.type === 'camera') props.camera.focusLayerId = 'gone'
    })
    await vi.waitFor(() => expect(named('Focus on object').textContent).toBe('(missing)'))
    await click('Pick the focus distance from the viewer')
    expect(editorStore.getState().focusDepthPickLayerId).toBe('camera')
  })

  it('take no changes of a locked depth of field', async () => {
    show(testLayer('camera', 'camera'))
    const wasOn = camera().depthOfField
    await click(wasOn ? 'Disable Depth of Field' : 'Enable Depth of Field')
    expect(camera().depthOfField).toBe(!wasOn)
    await click('Lock Depth of Field')
    expect(isDisabled(wasOn ? 'Enable Depth of Field' : 'Disable Depth of Field')).toBe(true)
    expect(named('Focus on object').closest('[inert]')).not.toBeNull()
  })
})

describe('the layers of a connector', () => {
  const sources = () => {
    const { props } = layerNamed('line')
    return props.type === 'connector' ? props.shape.layerIds : null
  }
  const connector = (layerIds: string[]) => {
    const layer = testLayer('connector', 'line')
    return layer.props.type === 'connector'
      ? { ...layer, props: { ...layer.props, shape: { ...layer.props.shape, layerIds } } }
      : layer
  }
  const others = ['a', 'b', 'c'].map((id) => testLayer('solid', id))

  it('are chosen, added and removed, each in one slot only', async () => {
    show(connector(['a']), ...others)
    expect(panelText()).toContain('Select at least two layers')
    const add = [...document.querySelectorAll('button')].find(({ textContent }) => textContent === 'Add layer')!
    await mouse.click(add)
    expect([sources(), add.disabled]).toEqual([['a', ''], true])
    await click('connector layer 2')
    expect([...document.querySelectorAll('[role="option"]')].map(({ textContent }) => textContent)).toEqual(['b', 'c'])
    await userEvent.keyboard('{Escape}')
    await choose('connector layer 2', 'c')
    await click('Remove connector layer 1')
    expect(sources()).toEqual(['c'])
  })

  it('are dragged into another order', async () => {
    show(connector(['a', 'b', 'c']), ...others)
    const grip = (slot: number) => named(`Drag to reorder connector layer ${slot}`)
    const height = grip(2).getBoundingClientRect().y - grip(1).getBoundingClientRect().y
    const drag = async (by: number) => {
      await mouse.moveTo(grip(1))
      await mouse.press()
      await mouse.moveBy(0, by)
      await mouse.release()
    }
    await drag(height * 0.4)
    expect(sources()).toEqual(['a', 'b', 'c'])
    await drag(height * 1.2)
    expect(sources()).toEqual(['b', 'a', 'c'])
    actions.undo()
    expect(sources()).toEqual(['a', 'b', 'c'])
  })
})

function videoLayer(id: string, more: Partial<VideoProps>): Layer {
  const layer = testLayer('video', id)
  return layer.props.type === 'video'
    ? { ...layer, props: { type: 'video', video: { ...layer.props.video, ...more } } }
    : layer
}

it('switches optical flow on for all selected videos that are not locked', async () => {
  const flow = (locked: boolean): OpticalFlowProps => ({
    enabled: staticProperty(0),
    engine: staticProperty(1),
    motionBlur: staticProperty(0),
    shutterAngle: staticProperty(180),
    blurQuality: staticProperty(8),
    locked,
  })
  show(videoLayer('one', { opticalFlow: flow(false) }), videoLayer('two', { opticalFlow: flow(true) }))
  actions.selectLayers(['two', 'one'])
  await click('Enable Optical Flow')
  const enabled = ['one', 'two'].map(
    (id) => (layerNamed(id).props as { video: VideoProps }).video.opticalFlow?.enabled.value,
  )
  expect(enabled).toEqual([1, 0])
})

it('gives the corners of a corner pin the trackers that lie there', async () => {
  const tracker = (id: string, x: number, y: number) =>
    ({ id, name: `Point ${id}`, point: { x, y }, samples: {} }) as unknown as Tracker
  const trackers = [tracker('d', 9, 9), tracker('a', 1, 1), tracker('c', 1, 9), tracker('b', 9, 1)]
  show(
    testLayer('solid', 'sign'),
    videoLayer('street', { tracking: { trackers } as unknown as VideoProps['tracking'] }),
  )
  actions.addEffect('sign', 'corner-pin', defaultEffectParams(EffectRegistry.get('corner-pin')!))
  const effect = () => layerNamed('sign').effects[0]!
  actions.setCornerPinMode('sign', effect().id, 'tracker')
  await vi.waitFor(() => expect(named('Tracked video layer')).not.toBeNull())
  await choose('Tracked video layer', 'street')
  await choose('Upper Right tracker', 'Point d')
  expect(panelText()).toContain('1 of 4 corners pinned')
  await mouse.click(
    [...document.querySelectorAll('button')].find(({ textContent }) => textContent === 'Auto Detect Mapping')!,
  )
  expect(effect().cornerPinTracking?.corners).toEqual({
    upperLeft: 'a',
    upperRight: 'b',
    lowerLeft: 'c',
    lowerRight: 'd',
  })
  await click('Unpin Lower Left')
  expect(effect().cornerPinTracking?.corners).not.toHaveProperty('lowerLeft')
})
