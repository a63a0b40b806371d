import { AudioLines, Braces, Clock, Link, Repeat, SquareFunction, Waves, type LucideIcon } from 'lucide-react'
import type { ComponentType } from 'react'
import type { Modifier, ModifierKind } from '../../../document/records/property-types.ts'
import { MODIFIER_LABELS } from '../../kit/modifier-labels.ts'

function Curve({ d, dashed }: { d: string; dashed?: string }) {
  return (
    <svg viewBox="0 0 24 24" fill="none" stroke="currentColor" strokeWidth={2} strokeLinecap="round" aria-hidden>
      <path d={d} />
      {dashed && <path d={dashed} strokeWidth={1.5} strokeDasharray="2 3" />}
    </svg>
  )
}

const BounceIcon = () => <Curve d="M3 4c3 2 4 8 5 16 1-7 3-10 4-10s3 4 4 10c1-3 2-5 3-5s1.5 2 2 5" dashed="M2 21h20" />
const OvershootIcon = () => <Curve d="M3 20C6 20 7 5 10 5s3 9 6 9 2-3 5-3" dashed="M2 11h20" />

const StairsIcon = () => <Curve d="M3 20h5v-5h5v-5h5V5h3" />

export const MODIFIER_ICONS: Readonly<Record<ModifierKind, LucideIcon | ComponentType>> = {
  wiggle: Waves,
  loop: Repeat,
  bounce: BounceIcon,
  overshoot: OvershootIcon,
  textvar: Braces,
  audio: AudioLines,
  time: Clock,
  parent: Link,
  framedrop: StairsIcon,
  formula: SquareFunction,
}

export function modifierName({ name, type }: Pick<Modifier, 'name' | 'type'>): string {
  return name ?? MODIFIER_LABELS[type]
}
