import type { Project } from '../../document/records/document-types.ts'
import { setColorManagementProvider, setLutFilesProvider } from '../../render/compositor/color/color-providers.ts'
import { setVideoSourceLoader } from '../../render/compositor/engine/lazy-video-sources.ts'
import { setExrLoader } from '../../render/compositor/raster/image-decoding.ts'

/** Lets engines of the page's thread decode films and know the open project's colours. */
export function installPageMedia(project: () => Project): void {
  setColorManagementProvider(() => project().colorManagement)
  setLutFilesProvider(() => project().lutFiles)
  setExrLoader(async (url) => (await import('../../media/exr/load-exr-image.ts')).loadExrImage(url))
  setVideoSourceLoader(async () => {
    const { VideoSourceManager } = await import('../../media/frames/video-source-manager.ts')
    return (options) => new VideoSourceManager(options)
  })
}
