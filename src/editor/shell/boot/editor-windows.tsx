import { PaintEditor } from '../../properties/color/paint-editor/paint-editor.tsx'
import { GpuOutOfMemoryDialog } from '../gpu-recovery/gpu-out-of-memory-dialog.tsx'
import { ContextMenu } from '../../kit/context-menu/context-menu.tsx'
import { AppTooltips } from '../../kit/tooltips/app-tooltips.tsx'
import { ApplicationDialogs } from '../dialogs/application-dialogs.tsx'
import { PreferencesWindow } from '../../preferences/preferences-window.tsx'
import { FxConsoleHost } from '../console/fx-console.tsx'
import { AboutDialog } from '../about/about-dialog.tsx'
import { ColorManagementDialog } from '../color-management/color-management-dialog.tsx'
import { BootOverlay } from '../dialogs/boot-overlay.tsx'
import { ParentToTrackersDialogHost } from '../../tracking/parent-to-trackers-dialog.tsx'
import { TrackingWindowHost } from '../../tracking/tracking-window-host.tsx'
import { CompositionSettingsHost } from '../../project/comp-settings/composition-settings-host.tsx'
import { PrecomposeDialogHost } from '../../project/precompose/precompose-dialog.tsx'
import { SaveEffectsPresetHost } from '../../inspector/presets/save-preset-dialog.tsx'
import { PseudoEffectEditorHost } from '../../inspector/pseudo-effects/editor-window.tsx'
import { PsdImportDialogHost } from '../../project/import-mode-dialogs.tsx'
import { ExportWindow } from '../../export/export-window.tsx'
import { RigidBodyWindowHost } from '../../rigid-bodies/rigid-body-window-host.tsx'

/**
 * Windows, dialogs and menus above the panels: one line each. Each shows itself when its store or its page event asks
 * for it.
 */
export function EditorWindows() {
  return (
    <>
      <ContextMenu />
      <PaintEditor />
      <ExportWindow />
      <RigidBodyWindowHost />
      <CompositionSettingsHost />
      <PrecomposeDialogHost />
      <SaveEffectsPresetHost />
      <PseudoEffectEditorHost />
      <PsdImportDialogHost />
      <ParentToTrackersDialogHost />
      <TrackingWindowHost />
      <PreferencesWindow />
      <FxConsoleHost />
      <ColorManagementDialog />
      <AboutDialog />
      <ApplicationDialogs />
      <GpuOutOfMemoryDialog />
      <BootOverlay />
      <AppTooltips />
    </>
  )
}
