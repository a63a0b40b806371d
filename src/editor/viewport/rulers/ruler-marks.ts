const STEPS = [1, 2, 5, 10, 20, 25, 50, 100, 200, 250, 500, 1000, 2000, 5000]
const LARGEST_STEP = 10_000
/** Between two numbers, in screen pixels. */
const LEAST_DISTANCE = 56

/** The distance between the numbers on a ruler, in pixels of the composition. */
export function rulerMajorStep(scale: number): number {
  return STEPS.find((step) => step * scale >= LEAST_DISTANCE) ?? LARGEST_STEP
}

interface RulerMark {
  /** Screen pixels from the ruler's start. */
  at: number
  /** Only at every fifth mark. */
  label: string | null
}

/** One ruler: its composition starts `offset` screen pixels behind the ruler's start. */
export interface RulerView {
  length: number
  offset: number
  scale: number
  /** The pixel of the composition that counts as 0. */
  origin: number
}

export function rulerMarks({ length, offset, scale, origin }: RulerView): RulerMark[] {
  const major = rulerMajorStep(scale)
  const minor = major / 5
  const first = Math.floor((-offset / scale - origin) / minor)
  const last = Math.floor(((length - offset) / scale - origin) / minor)
  const marks: RulerMark[] = []
  for (let step = first; step <= last; step++) {
    const at = (step * minor + origin) * scale + offset
    if (at < 0 || at > length) continue
    marks.push({ at, label: step % 5 === 0 ? String((step / 5) * major) : null })
  }
  return marks
}
