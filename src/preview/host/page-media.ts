import type { Project } from '../../document/records/document-types.ts'
import { setColorManagementProvider, setLutFilesProvider } from '../../render/compositor/colour/color-providers.ts'
import { setVideoSourceLoader } from '../../render/compositor/engine/lazy-video-sources.ts'

/** Lets engines of the page's thread decode films and know the open project's colours. */
export function installPageMedia(project: () => Project): void {
  setColorManagementProvider(() => project().colorManagement)
  setLutFilesProvider(() => project().lutFiles)
  setVideoSourceLoader(async () => {
    const { VideoSourceManager } = await import('../../media/frames/video-source-manager.ts')
    return (options) => new VideoSourceManager(options)
  })
}
