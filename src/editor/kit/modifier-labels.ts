import type { ModifierKind } from '../../document/records/property-types.ts'

export const MODIFIER_LABELS: Readonly<Record<ModifierKind, string>> = {
  wiggle: 'Wiggle',
  loop: 'Loop',
  bounce: 'Bounce',
  overshoot: 'Overshoot',
  audio: 'Audio',
  time: 'Time',
  parent: 'Link',
  textvar: 'Variable',
  framedrop: 'Frame Drop',
  formula: 'Formula',
}
