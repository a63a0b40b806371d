import { MAX_RATE, MIN_AUDIBLE_RATE, type AudioVoice } from './audio-voices.ts'
import { SOUND_RATE } from './sound-tracks.ts'

/** Samples that a voice plays at one speed. */
interface SpeedRun {
  /** The first one and the one behind the last, counted in the frame. */
  from: number
  end: number
  mediaTime: number
  speed: number
}

/** A frame of the composition: the time of its first sample, how many it has, and when the next frame begins. */
interface SampledFrame {
  time: number
  length: number
  end: number
}

/** While the speed changes, the place in the medium is looked up anew after so many samples. */
const RUN_LENGTH = 32
/** The next frame may begin with a jump, which isn't looked at; in seconds. */
const HAIR = 1e-6
/** Far less than a sample, in seconds. */
const SAME_PLACE = 1e-7

/** What is heard of a voice during a frame. */
export function speedRunsOf({ speed, mediaTimeAt }: AudioVoice, { time, length, end }: SampledFrame): SpeedRun[] {
  const mediaTime = mediaTimeAt(time)
  const last = end - HAIR
  const isSteady = Math.abs(mediaTime + speed * (last - time) - mediaTimeAt(last)) < SAME_PLACE
  if (isSteady || Math.abs(speed) > MAX_RATE) {
    const run = { from: 0, end: length, mediaTime, speed: Math.sign(speed) * Math.min(MAX_RATE, Math.abs(speed)) }
    return isHeard(run) ? [run] : []
  }
  const runs: SpeedRun[] = []
  let [at, place, pace] = [time, mediaTime, speed]
  for (let from = 0; from < length; from += RUN_LENGTH) {
    const next = Math.min(last, time + (from + RUN_LENGTH) / SOUND_RATE)
    const nextPlace = mediaTimeAt(next)
    const ownPace = (nextPlace - place) / (next - at)
    // Within a run that jumps, the sound goes on as before.
    if (Math.abs(ownPace) <= MAX_RATE) pace = ownPace
    runs.push({ from, end: Math.min(length, from + RUN_LENGTH), mediaTime: place, speed: pace })
    ;[at, place] = [next, nextPlace]
  }
  return runs.filter(isHeard)
}

const isHeard = ({ speed }: SpeedRun) => Math.abs(speed) >= MIN_AUDIBLE_RATE
