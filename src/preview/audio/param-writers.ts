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

/** Sets the first value of each parameter at once, and glides toward later ones from now on. */
export function smoothParamWriter(graph: BaseAudioContext, timeConstant: number): ParamWriter {
  const written = new WeakSet<AudioParam>()
  return (param, value) =>
    write(value, () => {
      if (written.has(param)) param.setTargetAtTime(value, graph.currentTime, timeConstant)
      else param.value = value
      written.add(param)
    })
}

export const dbToGain = (db: number): number => 10 ** (db / 20)
