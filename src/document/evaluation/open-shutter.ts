/** Motion blur asks how things are at a moment beside the time of the frame that it blurs. */
let shutter: { readonly frameTime: number; readonly moment: number } | null = null

/**
 * Evaluates how things are at `t` for a frame at `frameTime`. Motion blur asks for other moments than the frame's:
 * films and what moves in steps stand still then, and what follows their trackers moves on evenly.
 */
export function withinFrame<Result>(frameTime: number, t: number, evaluate: () => Result): Result {
  if (t === frameTime) return evaluate()
  const outer = shutter
  shutter = { frameTime, moment: t }
  try {
    return evaluate()
  } finally {
    shutter = outer
  }
}

/** The time of the frame that is being blurred; without one, the given time. */
export function frameTimeAround(t: number): number {
  return shutter ? shutter.frameTime : t
}

/** What moves in steps is asked for the moment, and seen as it is at the frame. Other times stay as they are. */
export function timeOfSteps(t: number): number {
  return t === shutter?.moment ? shutter.frameTime : t
}
