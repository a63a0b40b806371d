import type { EffectPassTable } from './pass-conventions.ts'

export const STICKY_NOTE_PASSES: EffectPassTable = {
  'stick-note': [],
}
