import { clamp } from '../../../base/clamp.ts'

type Curve = (progress: number) => number

const BACK = 1.70158
const BOUNCE = 7.5625

/** One parabola between two contacts with the ground: where its lowest point lies and how high it stands. */
function bounce(progress: number): number {
  if (progress < 1 / 2.75) return BOUNCE * progress ** 2
  if (progress < 2 / 2.75) return BOUNCE * (progress - 1.5 / 2.75) ** 2 + 0.75
  if (progress < 2.5 / 2.75) return BOUNCE * (progress - 2.25 / 2.75) ** 2 + 0.9375
  return BOUNCE * (progress - 2.625 / 2.75) ** 2 + 0.984375
}

/** In stored order. The overshoot is how far a value swings past its end. */
const EASINGS: readonly { label: string; curve: Curve; overshoot: number }[] = [
  { label: 'Linear', curve: (t) => t, overshoot: 0 },
  { label: 'Ease In', curve: (t) => t ** 3, overshoot: 0 },
  { label: 'Ease Out', curve: (t) => 1 - (1 - t) ** 3, overshoot: 0 },
  { label: 'Ease In Out', curve: (t) => (t < 0.5 ? 4 * t ** 3 : 1 - (2 - 2 * t) ** 3 / 2), overshoot: 0 },
  { label: 'Back Out', curve: (t) => 1 + (BACK + 1) * (t - 1) ** 3 + BACK * (t - 1) ** 2, overshoot: 0.1 },
  {
    label: 'Elastic Out',
    curve: (t) => 2 ** (-10 * t) * Math.sin(((2 * Math.PI) / 3) * (10 * t - 0.75)) + 1,
    overshoot: 0.25,
  },
  { label: 'Bounce Out', curve: bounce, overshoot: 0 },
]

export const TEXT_ANIMATOR_EASINGS: readonly string[] = EASINGS.map(({ label }) => label)
export const TEXT_EASING_LINEAR = 0

/** Eases a progress from 0 to 1; the amount blends from the straight line to the curve. */
export function applyTextEasing(kind: number, progress: number, amount = 1): number {
  const straight = clamp(progress, 0, 1)
  const share = clamp(amount, 0, 1)
  if (straight === 0 || straight === 1 || share === 0) return straight
  const eased = EASINGS[Math.round(kind)]?.curve(straight) ?? straight
  return share === 1 ? eased : straight + (eased - straight) * share
}

/** The fraction by which an eased value can pass 1, for the margins of a raster. */
export function textEasingOvershoot(kind: number, amount = 1): number {
  return (EASINGS[Math.round(kind)]?.overshoot ?? 0) * clamp(amount, 0, 1)
}
