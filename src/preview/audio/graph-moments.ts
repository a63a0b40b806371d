/** A time of an audio graph, for what no parameter can automate: another curve, another impulse. */
export interface GraphMoment {
  time: number
  /** Makes the change when the graph has come to the time. */
  run: (change: () => void) => void
}

export const presentMoment = (graph: BaseAudioContext, time = graph.currentTime): GraphMoment => ({
  time,
  run: (change) => change(),
})
