import type { Input } from 'mediabunny'
import { nextTask } from '../../base/cooperative-tasks.ts'

/** Between them, others get their turn. */
const PACKETS_AT_ONCE = 500

/**
 * The same sound in a file that says where each moment lies, for files that don't: browsers guess it from their size,
 * which in long recordings can be many seconds beside. Null for all others.
 */
export async function indexedSound(input: Input): Promise<Blob | null> {
  const { ADTS, BufferTarget, EncodedAudioPacketSource, EncodedPacketSink, MP3, Mp4OutputFormat, Output } =
    await import('mediabunny')
  const format = await input.getFormat()
  if (format !== MP3 && format !== ADTS) return null
  const track = await input.getPrimaryAudioTrack()
  const codec = await track?.getCodec()
  if (!track || !codec) return null
  const target = new BufferTarget()
  const output = new Output({ format: new Mp4OutputFormat({ fastStart: 'in-memory' }), target })
  const source = new EncodedAudioPacketSource(codec)
  output.addAudioTrack(source)
  await output.start()
  const decoderConfig = (await track.getDecoderConfig()) ?? undefined
  let count = 0
  for await (const packet of new EncodedPacketSink(track).packets()) {
    await source.add(packet, decoderConfig && { decoderConfig })
    if (++count % PACKETS_AT_ONCE === 0) await nextTask()
  }
  await output.finalize()
  return new Blob([target.buffer!], { type: 'audio/mp4' })
}
