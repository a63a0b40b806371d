import type { ForceFieldSettings, MagnetField, WindField } from '../../../document/records/rigid-body-types.ts'
import type { ForceFieldPatch } from '../../state/actions/rigid-body-bake.ts'
import { DIRECTION, NumberRows, type NumberSetting, PERCENT, SelectRow } from './setting-rows.tsx'

interface FieldGroupProps {
  fields: readonly ForceFieldSettings[]
  onPatch: (patch: ForceFieldPatch) => void
}

const DISTANCE = { min: 1, max: 4000, step: 5, unit: 'px' }
const SIGNED_PERCENT = { ...PERCENT, min: -100 }

function windSettings({ reach, gust }: WindField): Record<keyof WindField, NumberSetting> {
  return {
    angle: {
      label: 'Direction',
      name: 'Wind direction',
      ...DIRECTION,
      title: "0° blows to the right, 90° downward. The null's own rotation adds to it.",
    },
    spread: {
      label: 'Spread',
      name: 'Wind spread',
      min: 0,
      max: 180,
      unit: '°',
      title: 'Half-angle of the cone it blows into. 180° reaches every direction.',
    },
    reach: { label: 'Reach', name: 'Wind reach', ...DISTANCE, min: 0, title: '0 reaches the whole composition' },
    falloff: {
      label: 'Falloff',
      name: 'Wind falloff',
      ...PERCENT,
      ...(reach <= 0 && { disabled: true, title: 'Needs a Reach to fall off over' }),
    },
    gust: {
      label: 'Gust',
      name: 'Gust depth',
      ...PERCENT,
      title: 'Depth of the pulse. The gust travels downwind rather than pulsing everywhere at once.',
    },
    gustRate: { label: 'Gust Rate', name: 'Gusts per second', min: 0, max: 30, step: 0.1, disabled: gust <= 0 },
    drag: {
      label: 'Drag',
      name: 'Wind drag',
      ...PERCENT,
      title: 'How much the moving air carries bodies along rather than only shoving them',
    },
  }
}

export function WindFieldGroup({ fields, onPatch }: FieldGroupProps) {
  const winds = fields.map(({ wind }) => wind)
  return <NumberRows settings={windSettings(winds[0]!)} records={winds} onPatch={(wind) => onPatch({ wind })} />
}

const VORTEX = {
  radius: { label: 'Radius', name: 'Vortex radius', ...DISTANCE },
  falloff: { label: 'Falloff', name: 'Vortex falloff', ...PERCENT },
  spin: {
    label: 'Spin',
    name: 'Vortex spin',
    ...SIGNED_PERCENT,
    title: 'Share of Intensity applied around the centre. Negative swirls the other way.',
  },
  pull: {
    label: 'Pull',
    name: 'Vortex pull',
    ...SIGNED_PERCENT,
    title: 'Share applied toward the centre. Negative throws bodies outward.',
  },
  twist: {
    label: 'Twist',
    name: 'Vortex twist',
    ...PERCENT,
    title: 'How much the swirl also spins each body about its own centre',
  },
}

export function VortexFieldGroup({ fields, onPatch }: FieldGroupProps) {
  const records = fields.map(({ vortex }) => vortex)
  return <NumberRows settings={VORTEX} records={records} onPatch={(vortex) => onPatch({ vortex })} />
}

const TURBULENCE = {
  radius: { label: 'Radius', name: 'Turbulence radius', ...DISTANCE },
  falloff: { label: 'Falloff', name: 'Turbulence falloff', ...PERCENT },
  scale: {
    label: 'Scale',
    name: 'Turbulence scale',
    ...DISTANCE,
    min: 4,
    title: 'Cell size of the noise: small is choppy, large is broad drifting',
  },
  evolution: {
    label: 'Evolution',
    name: 'Turbulence evolution',
    min: 0,
    max: 20,
    step: 0.05,
    title: 'How fast the pattern churns. 0 freezes it in place.',
  },
  complexity: {
    label: 'Complexity',
    name: 'Turbulence complexity',
    min: 1,
    max: 4,
    integer: true,
    title: 'Octaves of detail',
  },
  tumble: {
    label: 'Tumble',
    name: 'Turbulence tumble',
    ...PERCENT,
    title: 'How much the noise also spins bodies about their own centres',
  },
}

export function TurbulenceFieldGroup({ fields, onPatch }: FieldGroupProps) {
  const records = fields.map(({ turbulence }) => turbulence)
  return <NumberRows settings={TURBULENCE} records={records} onPatch={(turbulence) => onPatch({ turbulence })} />
}

const MAGNET_RANGE = { radius: { label: 'Radius', name: 'Magnet radius', ...DISTANCE } }
const MAGNET_CORE = {
  core: {
    label: 'Core',
    name: 'Magnet core',
    min: 1,
    max: 2000,
    unit: 'px',
    title: 'Inside this radius the pull stops growing, so nothing is launched from the centre',
  },
  capture: {
    label: 'Capture',
    name: 'Magnet capture',
    ...PERCENT,
    title: 'Damping inside the core, so bodies settle onto the magnet instead of oscillating through it',
  },
}
const POLARITIES = [
  { value: 'attract', label: 'Attract' },
  { value: 'repel', label: 'Repel' },
] as const
const FALLOFFS = [
  { value: 'linear', label: 'Linear' },
  { value: 'inverse', label: 'Inverse' },
  { value: 'inverseSquare', label: 'Inverse Square' },
] as const

export function MagnetFieldGroup({ fields, onPatch }: FieldGroupProps) {
  const magnets = fields.map(({ magnet }) => magnet)
  const patch = (magnet: Partial<MagnetField>) => onPatch({ magnet })
  return (
    <>
      <NumberRows settings={MAGNET_RANGE} records={magnets} onPatch={patch} />
      <SelectRow
        label="Polarity"
        name="Magnet polarity"
        values={magnets.map(({ polarity }) => polarity)}
        options={POLARITIES}
        onChange={(polarity) => patch({ polarity })}
      />
      <SelectRow
        label="Falloff"
        name="Magnet falloff"
        title="How the pull varies with distance. All three reach zero at the rim."
        values={magnets.map(({ falloff }) => falloff)}
        options={FALLOFFS}
        onChange={(falloff) => patch({ falloff })}
      />
      <NumberRows settings={MAGNET_CORE} records={magnets} onPatch={patch} />
    </>
  )
}
