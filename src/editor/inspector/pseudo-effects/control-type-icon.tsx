import {
  Crosshair,
  Layers,
  ListOrdered,
  Palette,
  RotateCw,
  SlidersHorizontal,
  SquareCheck,
  type LucideIcon,
} from 'lucide-react'
import type { PseudoControlType } from '../../../document/records/layer-types.ts'

const ICONS: Readonly<Record<PseudoControlType, LucideIcon>> = {
  number: SlidersHorizontal,
  angle: RotateCw,
  checkbox: SquareCheck,
  color: Palette,
  point: Crosshair,
  popup: ListOrdered,
  layer: Layers,
}

const PSEUDO_TYPE_COLORS: Readonly<Record<PseudoControlType, string>> = {
  number: '#8b8cf8',
  angle: '#7cc4f0',
  checkbox: '#6fd38a',
  color: '#f0c870',
  point: '#b9a6f5',
  popup: '#f09a6a',
  layer: '#f07a92',
}

export function ControlTypeIcon({ type }: { type: PseudoControlType }) {
  const Icon = ICONS[type]
  return <Icon aria-hidden size={14} color={PSEUDO_TYPE_COLORS[type]} style={{ flex: 'none' }} />
}
