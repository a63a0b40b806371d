import { lazy, Suspense } from 'react'
import { createStore } from '../../base/observable-store.ts'
import { useStore } from '../kit/use-store.ts'
import { ProjectHoverPreview } from './hover-preview.tsx'
import { endHover } from './hover-state.ts'
import { RelinkWindow } from './relink-window.tsx'
import { SequenceImportDialog } from './sequence-import-dialog.tsx'
import { SvgImportDialogHost } from './import-mode-dialogs.tsx'
import { AssetColorSpaceWindow } from './asset-color-space-window.tsx'
import { ImageSequenceSettingsDialog } from './image-sequence-settings-dialog.tsx'

const FootageViewer = lazy(async () => ({
  default: (await import('./footage-viewer/footage-viewer.tsx')).FootageViewer,
}))

interface OpenWindows {
  /** The asset that is being played. */
  viewedAssetId: string | null
  /** The image sequence whose settings are open. */
  sequenceId: string | null
  /** The asset whose colour space is shown. */
  spacedAssetId: string | null
}

const store = createStore<OpenWindows>({ viewedAssetId: null, sequenceId: null, spacedAssetId: null })

export function openFootageViewer(viewedAssetId: string): void {
  endHover()
  store.set({ viewedAssetId })
}

export const openSequenceSettings = (sequenceId: string): void => store.set({ sequenceId })

export const openAssetColorSpace = (spacedAssetId: string): void => store.set({ spacedAssetId })

/** Everything that the project panel opens above itself. */
export function ProjectPanelWindows() {
  const { viewedAssetId, sequenceId, spacedAssetId } = useStore(store)
  return (
    <>
      <ProjectHoverPreview />
      <SequenceImportDialog />
      <SvgImportDialogHost />
      <RelinkWindow />
      {sequenceId && (
        <ImageSequenceSettingsDialog
          key={sequenceId}
          assetId={sequenceId}
          onClose={() => store.set({ sequenceId: null })}
        />
      )}
      {spacedAssetId && (
        <AssetColorSpaceWindow
          key={spacedAssetId}
          assetId={spacedAssetId}
          onClose={() => store.set({ spacedAssetId: null })}
        />
      )}
      {viewedAssetId && (
        <Suspense>
          <FootageViewer
            key={viewedAssetId}
            assetId={viewedAssetId}
            onClose={() => store.set({ viewedAssetId: null })}
          />
        </Suspense>
      )}
    </>
  )
}
