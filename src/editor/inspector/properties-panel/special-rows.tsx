import type { ComponentType } from 'react'
import { useStoreWhenOnScreen } from '../../kit/on-screen.ts'
import { findActiveLayer } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import { CameraTypeRow, FieldOfViewRow } from '../layer-kinds/camera-rows.tsx'
import { FocusRows } from '../layer-kinds/focus-rows.tsx'
import { ShapeSourceList } from '../layer-kinds/shape-source-list.tsx'
import { SourceTextRow } from '../layer-kinds/source-text-row.tsx'
import { CheckmarkBox } from '../../properties/rows/checkmark-box.tsx'
import { useSearchMatch } from '../../properties/rows/property-search.ts'
import { RowLine } from '../../properties/rows/row-line.tsx'
import { TEXT_SEARCH_LABELS, TextFontSection } from '../text/text-sections.tsx'

interface SpecialRowsProps {
  layerId: string
}

interface SpecialRows {
  Rows: ComponentType<SpecialRowsProps>
  /** What the search finds them by. */
  labels: readonly string[]
}

/** The rows of single kinds of layers that are more than property rows, one entry each. */
export const SPECIAL_ROWS = {
  cameraType: { Rows: CameraTypeRow, labels: ['Type', 'Perspective', 'Orthographic'] },
  fieldOfView: { Rows: FieldOfViewRow, labels: ['Field of View'] },
  focus: { Rows: FocusRows, labels: ['Focus on Object', 'Focus Distance'] },
  scaleToFit: { Rows: ScaleToFitRow, labels: ['Scale to Fit'] },
  shapeSources: { Rows: ShapeSourceList, labels: ['Layers', 'Sources'] },
  sourceText: { Rows: SourceTextRow, labels: ['Source Text'] },
  textStyle: { Rows: TextFontSection, labels: TEXT_SEARCH_LABELS },
} satisfies Record<string, SpecialRows>

export type SpecialRowsName = keyof typeof SPECIAL_ROWS

const SCALE_TO_FIT_HELP =
  "Zooms the stabilized footage just enough to always cover the layer's frame, cropped to that frame, the picture stays centred in its original box with no empty space at the edges. The zoom is worked out from the stabilization and the trackers' smoothing."

function ScaleToFitRow({ layerId }: SpecialRowsProps) {
  const isOn = useStoreWhenOnScreen(({ project }) => {
    const props = findActiveLayer(project, layerId)?.props
    return props?.type === 'video' && props.video.tracking?.stabilize?.scaleToFit === true
  })
  if (!useSearchMatch('Scale to Fit')) return null
  return (
    <RowLine label="Scale to Fit" title={SCALE_TO_FIT_HELP}>
      <CheckmarkBox
        checked={isOn}
        label="Scale stabilized footage to fit its frame"
        title={SCALE_TO_FIT_HELP}
        onChange={(scaleToFit) => editorStore.getState().setStabilization(layerId, { scaleToFit })}
      />
    </RowLine>
  )
}
