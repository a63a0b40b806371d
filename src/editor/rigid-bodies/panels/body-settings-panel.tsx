import { Eye, EyeOff } from 'lucide-react'
import type { Layer } from '../../../document/records/layer-types.ts'
import type { RigidBodySettings } from '../../../document/records/rigid-body-types.ts'
import { colliderKindOf, hasNoColliderGeometry, readRigidBody } from '../../../rigid-bodies/rigid-body-settings.ts'
import { ToggleIconButton } from '../../kit/panel/toggle-icon-button.tsx'
import { COLLIDER_DESCRIPTIONS } from '../setting-descriptions.ts'
import { CheckRow, isMixed, NumberRows, PERCENT, SelectRow, SettingsGroup } from './setting-rows.tsx'

const TYPES = [
  { value: 'passive', label: 'Passive' },
  { value: 'active', label: 'Active' },
] as const
const BOX = { value: 'box', label: 'Rectangle' } as const
const COLLIDERS = [{ value: 'precise', label: 'Precise' }, { value: 'hull', label: 'Convex Hull' }, BOX] as const

const WAIT_TITLE = 'Stays completely still, no gravity, no fields, until another body hits it, then simulates normally'
const WEIGHT_TITLE = "Relative, 50 is neutral. A layer's size counts too, so a big shape is heavy at any setting."

interface BodySettingsPanelProps {
  layers: readonly Layer[]
  onPatch: (patch: Partial<RigidBodySettings>) => void
}

export function BodySettingsPanel({ layers, onPatch }: BodySettingsPanelProps) {
  const bodies = layers.map(readRigidBody)
  const title = layers.length > 1 ? `${layers.length} Bodies` : 'Rigid Body'
  const isOn = bodies.every(({ enabled }) => enabled)
  const disabled = !bodies.some(({ enabled }) => enabled)
  const hasActive = bodies.some(({ type }) => type === 'active')
  const motion = {
    bounciness: { label: 'Bounciness', name: 'Bounciness', ...PERCENT, disabled },
    friction: { label: 'Friction', name: 'Friction', ...PERCENT, disabled },
    weight: { label: 'Weight', name: 'Weight', min: 0, max: 100, title: WEIGHT_TITLE, disabled },
  }
  const toggle = (
    <ToggleIconButton
      on={isOn}
      label={`${isOn ? 'Disable' : 'Enable'} ${title}`}
      offIcon={<EyeOff />}
      onClick={() => onPatch({ enabled: !isOn })}
    >
      <Eye />
    </ToggleIconButton>
  )
  return (
    <>
      <SettingsGroup title={title} dimmed={disabled} headerExtra={toggle}>
        <SelectRow
          label="Type"
          name="Body type"
          title="Passive keeps its own animation; Active is driven entirely by the simulation"
          disabled={disabled}
          values={bodies.map(({ type }) => type)}
          options={TYPES}
          onChange={(type) => onPatch({ type })}
        />
        <CollisionRow layers={layers} disabled={disabled} onPatch={onPatch} />
        <CheckRow
          label="Wait for Hit"
          name="Activate on first collision"
          title={hasActive ? WAIT_TITLE : 'Active bodies only'}
          disabled={disabled || !hasActive}
          checked={bodies.every(({ activateOnCollision }) => activateOnCollision)}
          onChange={(activateOnCollision) => onPatch({ activateOnCollision })}
        />
        <CheckRow
          label="Can Spin"
          name="Allow the body to spin"
          title="Off keeps the body upright; it still slides and still spins whatever it hits"
          disabled={disabled}
          checked={bodies.every(({ canRotate }) => canRotate)}
          onChange={(canRotate) => onPatch({ canRotate })}
        />
      </SettingsGroup>
      <SettingsGroup title="Motion" dimmed={disabled}>
        <NumberRows settings={motion} records={bodies} onPatch={onPatch} />
      </SettingsGroup>
    </>
  )
}

function CollisionRow({ layers, disabled, onPatch }: BodySettingsPanelProps & { disabled: boolean }) {
  const isBoxOnly = layers.every(hasNoColliderGeometry)
  const kinds = layers.map((layer) => (isBoxOnly ? colliderKindOf(layer) : readRigidBody(layer).collider))
  const description = isMixed(kinds) ? undefined : COLLIDER_DESCRIPTIONS[kinds[0]!]
  return (
    <SelectRow
      label="Collision"
      name="Collision shape"
      title={isBoxOnly ? 'This layer has no geometry to derive a collider from, add a mask to shape it' : description}
      disabled={disabled || isBoxOnly}
      values={kinds}
      options={isBoxOnly ? [BOX] : COLLIDERS}
      onChange={(collider) => onPatch({ collider })}
    />
  )
}
