import { readContainer } from '../../sound/media-container.ts'

export interface MediumFacts {
  /** A film's file may hold nothing but sound. */
  type: 'video' | 'audio'
  width: number
  height: number
  duration: number
  hasAudio: boolean
  fps?: number
}

/** What the browser's player makes of a file; it knows a few formats more than the container reader. */
export async function probeWithPlayer(url: string, type: MediumFacts['type']): Promise<MediumFacts> {
  const player = document.createElement('video')
  try {
    await new Promise((resolve, reject) => {
      player.muted = true
      player.preload = 'metadata'
      player.onloadedmetadata = resolve
      player.onerror = () => reject(new Error(player.error?.message))
      player.src = url
    })
    const { videoWidth: width, videoHeight: height } = player
    if (type === 'video' && width === 0) throw new Error('The player shows no picture.')
    // Recorders often leave out how long a recording is; then its last packets tell.
    const duration = Number.isFinite(player.duration)
      ? player.duration
      : await readContainer(url, (input) => input.computeDuration())
    return { type, ...(type === 'video' ? { width, height } : { width: 0, height: 0 }), duration, hasAudio: true }
  } finally {
    player.removeAttribute('src')
    player.load()
  }
}
