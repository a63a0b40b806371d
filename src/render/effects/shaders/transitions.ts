import type { EffectPassTable } from './pass-conventions.ts'

export const TRANSITION_PASSES: EffectPassTable = {
  corruption: [],
  'card-shuffle': [],
  vitrification: [],
  'cc-grid-wipe': [],
  'cc-image-wipe': [],
  'cc-jaws': [],
  eclipse: [],
  'cc-line-sweep': [],
  'cc-radial-scalewipe': [],
  'cc-scale-wipe': [],
  'alpha-twist': [],
  'acidic-decay': [],
  'clock-wipe': [],
  'iris-wipe': [],
  'linear-wipe': [],
  'radial-wipe': [],
  'venetian-blinds': [],
}
