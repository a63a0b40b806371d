import { defaultDockLayout, mapDockLayout, normalizeDockLayout, type DockLayout } from '../../state/dock/dock-layout.ts'
import { isInspectorSectionPanel } from '../../state/dock/dock-panels.ts'
import { PANEL_CONTENTS } from './panel-contents.ts'

/** The layout without panels that have nothing to show. */
export function shownLayout(layout: DockLayout): DockLayout {
  const known = mapDockLayout(layout, (node) => {
    if (node.kind === 'split') return node
    const tabs = node.tabs.filter(
      (panel) => PANEL_CONTENTS[isInspectorSectionPanel(panel) ? 'inspectorSection' : panel] !== undefined,
    )
    return tabs.length === node.tabs.length ? node : { ...node, tabs }
  })
  return normalizeDockLayout(known) ?? defaultDockLayout(0, 0)
}
