import { Eye, Wind } from 'lucide-react'
import type { ReactNode } from 'react'
import type { Layer } from '../../../document/records/layer-types.ts'
import {
  colliderKindOf,
  isForceFieldNull,
  readForceField,
  readRigidBody,
} from '../../../rigid-bodies/rigid-body-settings.ts'
import { classNames } from '../../kit/class-names.ts'
import { LayerTypeIcon } from '../../kit/panel/layer-type-icon.tsx'
import { LIST_ROW_CLASS, rowHighlightClass } from '../../kit/panel/panel-classes.ts'
import { ToggleIconButton } from '../../kit/panel/toggle-icon-button.tsx'
import { useStore } from '../../kit/use-store.ts'
import { findLayer } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import { LabelColorOverrides, layerLabelColor } from '../../state/label-colors.ts'
import { COLLIDER_DESCRIPTIONS, FIELD_DESCRIPTIONS } from '../setting-descriptions.ts'
import styles from './layer-list.module.css'

const COLLIDER_BADGES = { precise: null, hull: 'hull', box: 'box' }
const FIELD_BADGES = { none: null, wind: 'wind', vortex: 'vortex', turbulence: 'turb', magnet: 'magnet' }

function visibilityTitle(layer: Layer): string {
  if (isForceFieldNull(layer))
    return layer.visible ? "Visible, this null's force field is acting" : "Hidden, this null's force field is off"
  return layer.visible ? 'Visible, takes part in the simulation' : 'Hidden, excluded from the simulation'
}

function toggleVisibility(compId: string, layerId: string) {
  editorStore.getState().updateCompById(compId, (comp) => {
    const layer = findLayer(comp, layerId)
    if (layer) layer.visible = !layer.visible
  })
}

interface RigidBodyLayerRowProps {
  compId: string
  layer: Layer
  selected: boolean
  switchDisabled: boolean
}

/** Its list hears the presses on it. */
export function RigidBodyLayerRow({ compId, layer, selected, switchDisabled }: RigidBodyLayerRowProps) {
  const colors = useStore(LabelColorOverrides, (state) => state.colors)
  return (
    <div
      role="treeitem"
      aria-selected={selected}
      data-rb-row={layer.id}
      className={classNames(LIST_ROW_CLASS, rowHighlightClass(selected))}
    >
      <ToggleIconButton
        on={layer.visible}
        label={`${layer.visible ? 'Hide' : 'Show'} ${layer.name}`}
        title={switchDisabled ? 'Locked while the simulation is running' : visibilityTitle(layer)}
        disabled={switchDisabled}
        onClick={() => toggleVisibility(compId, layer.id)}
      >
        <Eye />
      </ToggleIconButton>
      <span className={styles.labelColor} style={{ background: layerLabelColor(layer, colors) }} />
      <LayerTypeIcon layer={layer} />
      <span className={styles.name}>{layer.name}</span>
      {isForceFieldNull(layer) ? <FieldBadge layer={layer} /> : <BodyBadges layer={layer} />}
    </div>
  )
}

function Badge({ title, accent, children }: { title: string; accent?: boolean; children: ReactNode }) {
  return (
    <span className={styles.badge} title={title} data-accent={accent}>
      {children}
    </span>
  )
}

function FieldBadge({ layer }: { layer: Layer }) {
  const { type } = readForceField(layer)
  if (!FIELD_BADGES[type]) return null
  return (
    <Badge title={FIELD_DESCRIPTIONS[type]}>
      <Wind aria-hidden />
      {FIELD_BADGES[type]}
    </Badge>
  )
}

function BodyBadges({ layer }: { layer: Layer }) {
  const { enabled, type, activateOnCollision } = readRigidBody(layer)
  if (!enabled) return null
  const kind = colliderKindOf(layer)
  const isActive = type === 'active'
  return (
    <>
      {COLLIDER_BADGES[kind] && <Badge title={COLLIDER_DESCRIPTIONS[kind]}>{COLLIDER_BADGES[kind]}</Badge>}
      {isActive ? (
        <Badge title="Active, driven by the simulation" accent>
          act
        </Badge>
      ) : (
        <Badge title="Passive, driven by its own animation">pas</Badge>
      )}
      {isActive && activateOnCollision && (
        <Badge title="Waits for its first collision before it starts simulating">wait</Badge>
      )}
    </>
  )
}
