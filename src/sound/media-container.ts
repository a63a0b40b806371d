import type { Input, UrlSourceOptions } from 'mediabunny'

/** Encoders delay the first picture by a few frames at most; a longer wait is meant. */
const LONGEST_CODING_DELAY = 0.25

/** The tracks of a film or a sound file, read as they are needed. The caller disposes it. */
export async function openContainer(url: string, options?: UrlSourceOptions): Promise<Input> {
  const { ALL_FORMATS, Input, UrlSource } = await import('mediabunny')
  // Media are on this computer: what can't be read now is gone, and asking again would never end.
  return new Input({ formats: ALL_FORMATS, source: new UrlSource(url, { getRetryDelay: () => null, ...options }) })
}

export async function readContainer<Result>(url: string, read: (input: Input) => Promise<Result>): Promise<Result> {
  const input = await openContainer(url)
  try {
    return await read(input)
  } finally {
    input.dispose()
  }
}

/** The file's own time at which media time is 0, for its pictures and its sound alike. */
export async function mediaStartOf(input: Input): Promise<number> {
  const tracks = await Promise.all([input.getPrimaryVideoTrack(), input.getPrimaryAudioTrack()])
  const [picture, sound] = await Promise.all(tracks.map(async (track) => track?.getFirstTimestamp()))
  // What lies before 0 was trimmed away.
  const first = Math.max(0, Math.min(picture ?? sound ?? 0, sound ?? Infinity))
  return picture !== undefined && picture - first <= LONGEST_CODING_DELAY ? Math.max(0, picture) : first
}
