import type { Input } from 'mediabunny'
import { mediaStartOf, readContainer } from '../../sound/media-container.ts'
import { reportImportNotice } from './import-notices.ts'
import { probeWithPlayer, type MediumFacts } from './player-probe.ts'
import { codecRefusal } from './refusals.ts'

/** Seconds of silence that encoders add and players leave out. */
const ENCODER_PADDING = 0.03
/** Recorders that can't go back to the start of a WAV file give it a size of about this, or more. */
const OPEN_ENDED_WAV = 0x7fff0000

export async function probeSound(url: string, file: File): Promise<MediumFacts> {
  const played = await probeWithPlayer(url, 'audio').catch(() => null)
  const duration = played
    ? await readContainer(url, (input) => correctedDuration(input, played.duration)).catch(() => played.duration)
    : await readContainer(url, decodedDuration)
  await reportMissingSound(file, duration)
  return { type: 'audio', width: 0, height: 0, duration, hasAudio: true }
}

async function correctedDuration(input: Input, played: number): Promise<number> {
  const { ADTS, MATROSKA, MP3, OGG, WEBM } = await import('mediabunny')
  const format = await input.getFormat()
  // These may not say how long they are. Players guess it from the first packets, so all are counted here.
  if (format === ADTS || format === MP3) {
    const counted = await durationOf(input)
    return Math.abs(played - counted) < ENCODER_PADDING ? played : counted
  }
  // In these, players also count what lies before the start.
  const startsEarly = format === OGG || format === WEBM || format === MATROSKA
  const first = startsEarly ? await (await input.getPrimaryAudioTrack())?.getFirstTimestamp() : 0
  return played + Math.min(0, first ?? 0)
}

/** Of a sound that the player doesn't know, but renders can read. */
async function decodedDuration(input: Input): Promise<number> {
  const track = await input.getPrimaryAudioTrack()
  if (track && !(await track.canDecode())) throw await codecRefusal(track)
  const { AudioSampleSink } = await import('mediabunny')
  const first = track && (await new AudioSampleSink(track).getSample(await track.getFirstTimestamp()))
  if (!first) throw new Error('This file has no sound.')
  first.close()
  return durationOf(input)
}

const durationOf = async (input: Input) => (await input.computeDuration()) - (await mediaStartOf(input))

async function reportMissingSound(file: File, duration: number) {
  const head = file.slice(0, 8)
  const promised = (await head.text()).startsWith('RIFF')
    ? new DataView(await head.arrayBuffer()).getUint32(4, true)
    : 0
  if (promised > file.size && promised < OPEN_ENDED_WAV) {
    reportImportNotice(`“${file.name}” is cut off: only its first ${duration.toFixed(1)} s are there.`)
  }
}
