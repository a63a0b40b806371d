import type { ColorManagementSettings, LutFile } from '../../../document/records/document-types.ts'
import type { Color } from '../../../document/records/value-types.ts'
import { changeDocument, changeDocumentWithoutUndo } from '../document-commit.ts'
import { getState } from '../store-state.ts'
import { copyRecord } from '../working-copy.ts'

interface ColorSettingActions {
  addSwatch: (color: Color) => void
  removeSwatch: (index: number) => void
  /** Null switches colour management off. */
  setColorManagement: (settings: ColorManagementSettings | null) => void
  /** No undo step: the effect that uses the file makes one. */
  addLutFile: (file: LutFile) => void
  setAssetColorSpace: (assetId: string, colorSpace: string | null) => void
}

/** Colours that look the same on an 8-bit display have the same key. */
function displayKey({ r, g, b, a }: Color): string {
  return [r, g, b, a].map((channel) => Math.round(Math.min(1, Math.max(0, channel)) * 255)).join()
}

export const colorSettingActions: ColorSettingActions = {
  addSwatch(color) {
    const key = displayKey(color)
    if (getState().project.swatches?.some((swatch) => displayKey(swatch) === key)) return
    changeDocument(({ project }) => {
      project.swatches = [{ ...color }, ...(project.swatches ?? [])]
    })
  },
  removeSwatch: (index) =>
    changeDocument(({ project }) => {
      if (index >= 0 && index < (project.swatches?.length ?? 0)) project.swatches!.splice(index, 1)
    }),
  setColorManagement(settings) {
    const current = getState().project.colorManagement ?? null
    if (current === settings) return
    // A configuration that stays keeps its identity: its files, up to 64 MB, are then not hashed and sent again.
    const kept = current && settings?.config === current.config ? { config: current.config } : {}
    changeDocument(({ project }) => {
      if (settings) project.colorManagement = { ...copyRecord(settings), ...kept }
      else delete project.colorManagement
    })
  },
  addLutFile(file) {
    if (getState().project.lutFiles?.some(({ id }) => id === file.id)) return
    changeDocumentWithoutUndo(({ project }) => {
      project.lutFiles = [...(project.lutFiles ?? []), { ...file }]
    })
  },
  setAssetColorSpace: (assetId, colorSpace) =>
    changeDocument(({ project }) => {
      const asset = project.assets.find(({ id }) => id === assetId)
      if (!asset || (asset.colorSpace ?? null) === colorSpace) return
      if (colorSpace === null) delete asset.colorSpace
      else asset.colorSpace = colorSpace
    }),
}
