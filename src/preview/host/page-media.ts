import { setVideoSourceLoader } from '../../render/compositor/engine/lazy-video-sources.ts'

/** Lets engines of this thread decode films. Every page that draws compositions calls it first. */
export function installPageMedia(): void {
  setVideoSourceLoader(async () => {
    const { VideoSourceManager } = await import('../../media/frames/video-source-manager.ts')
    return (options) => new VideoSourceManager(options)
  })
}
