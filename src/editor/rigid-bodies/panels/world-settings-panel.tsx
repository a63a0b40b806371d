import type { Composition } from '../../../document/records/document-types.ts'
import { readRigidBodyWorld } from '../../../rigid-bodies/rigid-body-settings.ts'
import type { RigidBodyWorldPatch } from '../../state/actions/rigid-body-settings.ts'
import { editorStore } from '../../state/editor-store.ts'
import { CheckRow, DIRECTION, NumberRows, PERCENT, SettingsGroup } from './setting-rows.tsx'

const WORLD = {
  gravity: { label: 'Gravity', name: 'Gravity strength', min: 0, max: 20000, step: 10 },
  gravityAngle: {
    label: 'Direction',
    name: 'Gravity direction',
    ...DIRECTION,
    title: '90° pulls straight down, 0° to the right',
  },
  airResistance: { label: 'Air Resistance', name: 'Air resistance', ...PERCENT },
  overlapImpulse: {
    label: 'Overlap Impulse',
    name: 'Overlap impulse strength',
    ...PERCENT,
    max: 500,
    title:
      'A one-time outward push for a layer that first appears inside another collision shape. Scales with how deep the overlap is, and linearly with this dial, 200% separates twice as fast as 100%. It adds separating motion, never collision radius or spacing. At 0% only the push is off: layers still collide, and still stop overlapping.',
  },
  simulationSpeed: {
    label: 'Simulation Speed',
    name: 'Simulation speed',
    ...PERCENT,
    max: 500,
    title:
      'How fast the physics runs: 100% is normal, 50% half, 200% double, 0% frozen. The timeline is untouched, in/out points, keyframes and force-field animation all keep their authored timing. Faster speeds take proportionally more solving, because the run takes more steps rather than longer ones.',
  },
  accuracy: {
    label: 'Accuracy',
    name: 'Simulation accuracy',
    min: 1,
    max: 10,
    integer: true,
    title: 'Higher accuracy steadies tall stacks and fast impacts, and simulates more slowly',
  },
}

const WALLS = [
  ['top', 'Top'],
  ['bottom', 'Bottom'],
  ['left', 'Left'],
  ['right', 'Right'],
] as const

export function WorldSettingsPanel({ comp }: { comp: Composition }) {
  const world = readRigidBodyWorld(comp)
  const patch = (change: RigidBodyWorldPatch) => editorStore.getState().setRigidBodyWorld(comp.id, change)
  return (
    <>
      <SettingsGroup title="World">
        <NumberRows settings={WORLD} records={[world]} onPatch={patch} />
      </SettingsGroup>
      <SettingsGroup title="Walls">
        {WALLS.map(([edge, label]) => (
          <CheckRow
            key={edge}
            label={label}
            name={`${edge} wall`}
            title="A disabled edge is not a wall at all, bodies leave the frame through it"
            checked={world.walls[edge]}
            onChange={(isOn) => patch({ walls: { [edge]: isOn } })}
          />
        ))}
      </SettingsGroup>
    </>
  )
}
