import {
  AlignHorizontalJustifyCenter,
  Anchor,
  AudioLines,
  Box,
  ChartGantt,
  Crosshair,
  Folder,
  Layers2,
  MonitorPlay,
  Orbit,
  Palette,
  Rows3,
  SlidersHorizontal,
  Sparkles,
  Spline,
  SquaresUnite,
  type LucideIcon,
} from 'lucide-react'
import {
  ALL_DOCK_PANELS,
  INSPECTOR_SECTION_LABELS,
  inspectorSectionOfPanel,
  isInspectorSectionPanel,
  type DockPanelId,
  type DockPanelName,
  type InspectorSectionId,
} from '../../state/dock/dock-panels.ts'

interface DockPanel {
  label: string
  icon: LucideIcon
  /** Its group shows a tab bar even while the panel is alone in it. */
  tabbed: boolean
  /** It stays mounted while another tab covers it. */
  keepAlive: boolean
}

const MAIN_PANELS: Readonly<Record<DockPanelName, DockPanel>> = {
  project: { label: 'Project', icon: Folder, tabbed: true, keepAlive: false },
  layer: { label: 'Layer', icon: SlidersHorizontal, tabbed: true, keepAlive: false },
  viewport: { label: 'Composition', icon: MonitorPlay, tabbed: false, keepAlive: true },
  view3d: { label: '3D View', icon: Box, tabbed: false, keepAlive: true },
  inspector: { label: 'Inspector', icon: Layers2, tabbed: false, keepAlive: false },
  timeline: { label: 'Timeline', icon: ChartGantt, tabbed: false, keepAlive: true },
}

const INSPECTOR_SECTION_ICONS: Readonly<Record<InspectorSectionId, LucideIcon>> = {
  color: Palette,
  audio: AudioLines,
  easing: Spline,
  staggering: Rows3,
  effects: Sparkles,
  tracking: Crosshair,
  rigidbody: Orbit,
  boolean: SquaresUnite,
  align: AlignHorizontalJustifyCenter,
  anchor: Anchor,
}

function describePanel(id: DockPanelId): DockPanel {
  if (!isInspectorSectionPanel(id)) return MAIN_PANELS[id]
  const section = inspectorSectionOfPanel(id)
  const [label, icon] = [INSPECTOR_SECTION_LABELS[section], INSPECTOR_SECTION_ICONS[section]]
  return { label, icon, tabbed: true, keepAlive: false }
}

/** Every panel of the dock. */
export const PanelRegistry = Object.fromEntries(ALL_DOCK_PANELS.map((id) => [id, describePanel(id)])) as Readonly<
  Record<DockPanelId, DockPanel>
>
