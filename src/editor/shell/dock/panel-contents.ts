import { lazy, type ComponentType } from 'react'
import type { DockPanelName, InspectorSectionId } from '../../state/dock/dock-panels.ts'

type Content = ComponentType<object>
type SectionContent = ComponentType<{ id: InspectorSectionId }>

/** The code is loaded when the panel is first shown. */
function panel<Properties>(load: () => Promise<ComponentType<Properties>>): ComponentType<Properties> {
  return lazy(async () => ({ default: await load() })) as ComponentType<Properties>
}

/**
 * What the panels of the dock show: one line a panel, like that of the viewport. The component takes no properties and
 * fills the box that it is given. Labels and icons stand in panel-registry.ts, sizes and places in dock-panels.ts.
 */
export const PANEL_CONTENTS: Readonly<Record<DockPanelName, Content> & { inspectorSection: SectionContent }> = {
  layer: panel(async () => (await import('../../inspector/properties-panel/properties-panel.tsx')).PropertiesPanel),
  project: panel(async () => (await import('../../project/project-panel.tsx')).ProjectPanel),
  viewport: panel(async () => (await import('../../viewport/viewport-panel.tsx')).ViewportPanel),
  view3d: panel(async () => (await import('../../viewport/view-3d/view-3d-panel.tsx')).Viewport3D),
  timeline: panel(async () => (await import('../../timeline/timeline-dock-panel.tsx')).TimelineDockPanel),
  inspector: panel(async () => (await import('../../inspector/panel/inspector-panel.tsx')).InspectorPanel),
  // Any section of the inspector in a panel of its own.
  inspectorSection: panel(
    async () => (await import('../../inspector/panel/inspector-panel.tsx')).DockedInspectorSection,
  ),
}
