/** Sets a parameter of the audio graph in one way or another. */
export type ParamWriter = (param: AudioParam, value: number) => void

/** The graph may refuse a value or a time; then the earlier one holds. */
function write(value: number, change: () => void) {
  if (!Number.isFinite(value)) return
  try {
    change()
  } catch {
    // Nothing to do: the next update tries again.
  }
}

/** Reaches the value in a line that ends at a time of the graph; `isJump` sets it there at once. */
export const scheduledParamWriter =
  (time: number, isJump: boolean): ParamWriter =>
  (param, value) =>
    write(value, () => (isJump ? param.setValueAtTime(value, time) : param.linearRampToValueAtTime(value, time)))

/** Glides toward the value from now on. */
export const smoothParamWriter =
  (graph: BaseAudioContext, timeConstant: number): ParamWriter =>
  (param, value) =>
    write(value, () => param.setTargetAtTime(value, graph.currentTime, timeConstant))

export const dbToGain = (db: number): number => 10 ** (db / 20)
