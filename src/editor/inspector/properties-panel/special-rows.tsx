import type { ComponentType } from 'react'
import type { CameraProps, Layer } from '../../../document/records/layer-types.ts'
import { withTextStyleSnapshot } from '../../../document/text/style-snapshots.ts'
import { useHistoryGesture } from '../../kit/history-gesture.ts'
import { useStoreWhenOnScreen } from '../../kit/on-screen.ts'
import { CheckmarkBox } from '../rows/checkmark-box.tsx'
import { LayerTypeIcon } from '../../kit/panel/layer-type-icon.tsx'
import { SelectMenu } from '../../kit/select-menu/select-menu.tsx'
import { findActiveLayer, getActiveComp } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import { connectorSourceCandidates, hullCandidates } from '../../state/layers/hull-candidates.ts'
import { setValueAtTime } from '../../state/properties/property-access.ts'
import { styleRunsAfterTextEdit } from '../../state/typed-text-style.ts'
import { panelTime } from '../rows/panel-time.ts'
import { PropertyRow } from '../rows/property-row.tsx'
import { useSearchMatch } from '../rows/property-search.ts'
import { RowLine } from '../rows/row-line.tsx'
import { TEXT_SEARCH_LABELS, TextStyleSections } from '../text/text-sections.tsx'
import styles from './special-rows.module.css'

interface SpecialRowsProps {
  layerId: string
}

interface SpecialRows {
  Rows: ComponentType<SpecialRowsProps>
  /** What the search finds them by. */
  labels: readonly string[]
}

/**
 * The rows of single kinds of layers that are more than property rows, one entry each. Those marked as plain do the
 * least that works, until something better takes their place here.
 */
export const SPECIAL_ROWS = {
  scaleToFit: { Rows: ScaleToFitRow, labels: ['Scale to Fit'] },
  // Plain:
  cameraType: { Rows: CameraTypeRow, labels: ['Type'] },
  depthOfField: { Rows: DepthOfFieldRow, labels: ['Enabled'] },
  opticalFlow: { Rows: OpticalFlowRow, labels: ['Enabled'] },
  shapeSources: { Rows: ShapeSourceRows, labels: ['Layers', 'Sources'] },
  sourceText: { Rows: SourceTextRow, labels: ['Source Text'] },
  textStyle: { Rows: TextStyleSections, labels: TEXT_SEARCH_LABELS },
} satisfies Record<string, SpecialRows>

export type SpecialRowsName = keyof typeof SPECIAL_ROWS

const SCALE_TO_FIT_HELP =
  "Zooms the stabilized footage just enough to always cover the layer's frame, cropped to that frame, the picture stays centred in its original box with no empty space at the edges. The zoom is worked out from the stabilization and the trackers' smoothing."

function useLayer<Selected>(layerId: string, select: (layer: Layer) => Selected): Selected | null {
  return useStoreWhenOnScreen(({ project }) => {
    const layer = findActiveLayer(project, layerId)
    return layer && select(layer)
  })
}

function ScaleToFitRow({ layerId }: SpecialRowsProps) {
  const isOn = useLayer(layerId, ({ props }) =>
    props.type === 'video' ? props.video.tracking?.stabilize?.scaleToFit === true : false,
  )
  if (!useSearchMatch('Scale to Fit')) return null
  return (
    <RowLine label="Scale to Fit" title={SCALE_TO_FIT_HELP}>
      <CheckmarkBox
        checked={isOn === true}
        label="Scale stabilized footage to fit its frame"
        title={SCALE_TO_FIT_HELP}
        onChange={(scaleToFit) => editorStore.getState().setStabilization(layerId, { scaleToFit })}
      />
    </RowLine>
  )
}

const cameraOf = ({ props }: Layer) => (props.type === 'camera' ? props.camera : null)

function updateCamera(layerId: string, change: (camera: CameraProps) => void) {
  editorStore.getState().updateLayer(layerId, (layer) => {
    const camera = cameraOf(layer)
    if (camera) change(camera)
  })
}

const PROJECTIONS = [
  { value: 'perspective', label: 'Perspective' },
  { value: 'orthographic', label: 'Orthographic' },
] as const

function CameraTypeRow({ layerId }: SpecialRowsProps) {
  const projection = useLayer(layerId, (layer) => cameraOf(layer)?.projection)
  if (!useSearchMatch('Type', 'Perspective', 'Orthographic')) return null
  return (
    <RowLine label="Type">
      <SelectMenu
        value={projection ?? 'perspective'}
        options={PROJECTIONS}
        ariaLabel="Camera type"
        className={styles.select}
        onChange={(chosen) => updateCamera(layerId, (camera) => (camera.projection = chosen))}
      />
    </RowLine>
  )
}

function DepthOfFieldRow({ layerId }: SpecialRowsProps) {
  const isOn = useLayer(layerId, (layer) => cameraOf(layer)?.depthOfField === true)
  if (!useSearchMatch('Enabled')) return null
  return (
    <RowLine label="Enabled">
      <CheckmarkBox
        checked={isOn === true}
        label="Enable Depth of Field"
        onChange={(depthOfField) => updateCamera(layerId, (camera) => (camera.depthOfField = depthOfField))}
      />
    </RowLine>
  )
}

function OpticalFlowRow({ layerId }: SpecialRowsProps) {
  const isLocked = useLayer(layerId, ({ props }) => props.type === 'video' && props.video.opticalFlow?.locked === true)
  return (
    <PropertyRow
      layerId={layerId}
      path="props.video.opticalFlow.enabled"
      label="Enabled"
      disabled={isLocked === true}
    />
  )
}

const NO_SLOTS: readonly string[] = []

function ShapeSourceRows({ layerId }: SpecialRowsProps) {
  const comp = useStoreWhenOnScreen(({ project }) => getActiveComp(project))
  const layer = comp?.layers.find(({ id }) => id === layerId)
  const isShown = useSearchMatch('Layers', 'Sources')
  if (!isShown || !layer || (layer.props.type !== 'connector' && layer.props.type !== 'convexHull')) return null
  const slots = layer.props.shape.layerIds ?? NO_SLOTS
  const candidates = layer.props.type === 'connector' ? connectorSourceCandidates : hullCandidates
  const choose = (index: number, id: string) =>
    editorStore.getState().updateLayer(layerId, ({ props }) => {
      if (props.type !== 'connector' && props.type !== 'convexHull') return
      const next = [...slots]
      next[index] = id
      props.shape.layerIds = next.filter(Boolean)
    })
  return [...slots, ''].map((id, index) => {
    const options = candidates(comp!, layer, index).map((other) => ({
      value: other.id,
      label: other.name,
      icon: <LayerTypeIcon layer={other} />,
    }))
    const isMissing = id !== '' && !options.some(({ value }) => value === id)
    return (
      <RowLine key={index} label={`Layer ${index + 1}`}>
        <SelectMenu
          value={id}
          options={[
            { value: '', label: 'None' },
            ...(isMissing ? [{ value: id, label: '(missing)' }] : []),
            ...options,
          ]}
          ariaLabel={`Layer ${index + 1}`}
          className={styles.select}
          onChange={(chosen) => choose(index, chosen)}
        />
      </RowLine>
    )
  })
}

function SourceTextRow({ layerId }: SpecialRowsProps) {
  const gesture = useHistoryGesture()
  const isShown = useSearchMatch('Source Text')
  return (
    isShown && (
      <PropertyRow
        layerId={layerId}
        path="props.text.content"
        label="Source Text"
        renderControl={() => null}
        below={(text) => (
          <textarea
            className={styles.text}
            value={text as string}
            aria-label="Text content"
            rows={1}
            spellCheck={false}
            onBlur={gesture.close}
            onChange={(event) => {
              gesture.open()
              writeText(layerId, event.target.value)
            }}
          />
        )}
      />
    )
  )
}

function writeText(layerId: string, next: string) {
  const time = panelTime()
  editorStore.getState().updateLayer(layerId, ({ props }) => {
    if (props.type !== 'text') return
    const { text } = props
    withTextStyleSnapshot(text, time, () => {
      const { keyframes, value } = text.content
      const before = keyframes.findLast((key) => key.time <= time)?.value ?? keyframes[0]?.value ?? value
      const runs = styleRunsAfterTextEdit(layerId, text.styleRuns, before, next)
      if (runs.length > 0) text.styleRuns = runs
      else delete text.styleRuns
      setValueAtTime(text.content, next, time)
    })
  })
}
