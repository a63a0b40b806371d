import { interpolateKeyframes } from '../../../document/evaluation/keyframe-interpolation.ts'
import type { CameraProps, Layer } from '../../../document/records/layer-types.ts'
import { useStoreWhenOnScreen } from '../../kit/on-screen.ts'
import { SelectMenu } from '../../kit/select-menu/select-menu.tsx'
import { findActiveLayer, getActiveComp } from '../../state/document-lookups.ts'
import { editorStore, type EditorState } from '../../state/editor-store.ts'
import { panelTime } from '../../properties/rows/panel-time.ts'
import { useSearchMatch } from '../../properties/rows/property-search.ts'
import { RowLine } from '../../properties/rows/row-line.tsx'
import styles from './layer-kinds.module.css'

export const cameraOf = ({ props }: Layer): CameraProps | null => (props.type === 'camera' ? props.camera : null)

export function readCamera({ project }: EditorState, layerId: string): CameraProps | null {
  const layer = findActiveLayer(project, layerId)
  return layer && cameraOf(layer)
}

export function updateCamera(layerId: string, change: (camera: CameraProps) => void): void {
  editorStore.getState().updateLayer(layerId, (layer) => {
    const camera = cameraOf(layer)
    if (camera) change(camera)
  })
}

const PROJECTIONS = [
  { value: 'perspective', label: 'Perspective' },
  { value: 'orthographic', label: 'Orthographic' },
] as const

function changeProjection(layerId: string, projection: CameraProps['projection']) {
  updateCamera(layerId, (camera) => {
    camera.projection = projection
  })
}

export function CameraTypeRow({ layerId }: { layerId: string }) {
  const projection = useStoreWhenOnScreen((state) => readCamera(state, layerId)?.projection)
  if (!useSearchMatch('Type', 'Perspective', 'Orthographic')) return null
  return (
    <RowLine label="Type">
      <SelectMenu
        value={projection ?? 'perspective'}
        options={PROJECTIONS}
        ariaLabel="Camera type"
        className={styles.select}
        onChange={(chosen) => changeProjection(layerId, chosen)}
      />
    </RowLine>
  )
}

/** In degrees, across the width of the composition. */
function fieldOfView(state: EditorState, layerId: string): number | null {
  const camera = readCamera(state, layerId)
  if (!camera || camera.projection === 'orthographic') return null
  const width = getActiveComp(state.project)?.width ?? 0
  const zoom = interpolateKeyframes(camera.zoom, panelTime(state))
  return zoom > 0 && width > 0 ? (2 * Math.atan(width / 2 / zoom) * 180) / Math.PI : 0
}

export function FieldOfViewRow({ layerId }: { layerId: string }) {
  const degrees = useStoreWhenOnScreen((state) => fieldOfView(state, layerId))
  if (!useSearchMatch('Field of View') || degrees === null) return null
  return (
    <RowLine label="Field of View" title="Horizontal angle of view, derived from Zoom">
      <span className={styles.value}>{degrees.toFixed(1)}°</span>
    </RowLine>
  )
}
