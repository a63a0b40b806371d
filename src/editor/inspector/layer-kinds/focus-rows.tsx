import { isSameValue } from '../../../base/same-value.ts'
import {
  cameraFocusLayer,
  focusLayerCandidates,
  resolveFocusDistance,
} from '../../../document/layers/depth-of-field.ts'
import { useStoreWhenOnScreen } from '../../kit/on-screen.ts'
import { SelectMenu } from '../../kit/select-menu/select-menu.tsx'
import { useLayerChoices } from '../../properties/rows/layer-choices.tsx'
import { panelTime } from '../../properties/rows/panel-time.ts'
import { PickButton } from '../../properties/rows/pick-button.tsx'
import { PropertyRow } from '../../properties/rows/property-row.tsx'
import { useSearchMatch } from '../../properties/rows/property-search.ts'
import { RowLine } from '../../properties/rows/row-line.tsx'
import { findLayer, getActiveComp } from '../../state/document-lookups.ts'
import { editorStore, type EditorState } from '../../state/editor-store.ts'
import { readCamera, updateCamera } from './camera-rows.tsx'
import styles from './layer-kinds.module.css'

interface FocusObject {
  name: string
  distance: number
}

/** What the camera keeps in focus; null when it has a focus distance of its own. */
function readFocusObject(state: EditorState, layerId: string): FocusObject | null {
  const comp = getActiveComp(state.project)
  const camera = findLayer(comp, layerId)
  const layer = comp && camera && cameraFocusLayer(comp, camera)
  return layer && { name: layer.name, distance: resolveFocusDistance(comp, camera, panelTime(state)).distance }
}

/** What a camera is focused on. */
export function FocusRows({ layerId }: { layerId: string }) {
  const object = useStoreWhenOnScreen((state) => readFocusObject(state, layerId), false, isSameValue)
  return (
    <>
      <FocusObjectRow layerId={layerId} isMissing={object === null} />
      {object ? <FollowedDistance {...object} /> : <FocusDistanceRow layerId={layerId} />}
    </>
  )
}

function FocusObjectRow({ layerId, isMissing }: { layerId: string; isMissing: boolean }) {
  const chosen = useStoreWhenOnScreen((state) => readCamera(state, layerId)?.focusLayerId) ?? ''
  const isPicking = useStoreWhenOnScreen(
    ({ parentPickLayerId, parentPickKind }) => parentPickLayerId === layerId && parentPickKind === 'focus',
  )
  const [none, ...layers] = useLayerChoices((comp) => {
    const camera = findLayer(comp, layerId)
    return camera ? focusLayerCandidates(comp, camera) : []
  })
  if (!useSearchMatch('Focus on Object')) return null
  const missing = chosen !== '' && isMissing ? [{ value: chosen, label: '(missing)' }] : []
  const { startParentPick, cancelParentPick } = editorStore.getState()
  return (
    <RowLine label="Focus on Object">
      <PickButton
        isPicking={isPicking}
        label={isPicking ? 'Cancel picking the focus object' : 'Pick the focus object from the layer list'}
        title={isPicking ? 'Click a layer in the timeline, Esc to cancel' : 'Pick focus object from layer list'}
        onStart={() => startParentPick(layerId, 'focus')}
        onCancel={cancelParentPick}
      />
      <SelectMenu
        value={chosen}
        options={[none!, ...missing, ...layers]}
        ariaLabel="Focus on object"
        className={styles.select}
        onChange={(id) => updateCamera(layerId, (camera) => (camera.focusLayerId = id || null))}
      />
    </RowLine>
  )
}

function FollowedDistance({ name, distance }: FocusObject) {
  if (!useSearchMatch('Focus Distance')) return null
  return (
    <RowLine label="Focus Distance" title={`Set by Focus on Object (${name})`} disabled>
      <span className={styles.value} title={`Follows ${name}'s anchor. Clear Focus on Object to set it by hand.`}>
        {distance.toFixed(1)}
      </span>
    </RowLine>
  )
}

function FocusDistanceRow({ layerId }: { layerId: string }) {
  const isPicking = useStoreWhenOnScreen(({ focusDepthPickLayerId }) => focusDepthPickLayerId === layerId)
  const { startFocusDepthPick, cancelFocusDepthPick } = editorStore.getState()
  const pick = (
    <PickButton
      isPicking={isPicking}
      label={isPicking ? 'Cancel picking the focus distance' : 'Pick the focus distance from the viewer'}
      title={isPicking ? 'Click in the viewer, Esc to cancel' : 'Pick focus distance from the viewer'}
      onStart={() => startFocusDepthPick(layerId)}
      onCancel={cancelFocusDepthPick}
    />
  )
  return <PropertyRow layerId={layerId} path="props.camera.focusDistance" label="Focus Distance" beside={pick} />
}
