import type { DockGroup } from '../../state/dock/dock-layout.ts'
import { PanelRegistry } from './panel-registry.ts'

export function groupShowsTabBar({ tabs }: DockGroup): boolean {
  return tabs.length > 1 || tabs.some((panel) => PanelRegistry[panel].tabbed)
}
