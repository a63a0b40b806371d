/*
 * Connects the render and sound code of a worker to its media client and current project. Video,
 * SVG and audio analysis go through that client as requests, while EXR images are loaded by a
 * module imported on demand.
 */
import type { Project } from '../../document/records/document-types.ts'
import { setColorManagementProvider, setLutFilesProvider } from '../../render/compositor/color/color-providers.ts'
import { setVideoSourceLoader } from '../../render/compositor/engine/lazy-video-sources.ts'
import { setExrLoader } from '../../render/compositor/raster/image-decoding.ts'
import { setSvgRasterizer } from '../../render/compositor/raster/svg-rasterizer.ts'
import { registerBuiltinFonts } from '../../render/content/fonts/builtin-fonts.ts'
import { setAudioDecoder } from '../../sound/audio-analysis.ts'
import type { MediaRequestClient } from './media-request-client.ts'
import { VideoFrameProxy } from './video-frame-proxy.ts'

/** Gives engines of a worker what the page has anyway: decoded media, fonts, and the project's colours. */
export function installWorkerMedia(media: MediaRequestClient, project: () => Project | null): void {
  // The provider calls `project()` each time it is asked, so a project opened later counts without
  // installing again.
  setColorManagementProvider(() => project()?.colorManagement)
  setLutFilesProvider(() => project()?.lutFiles)
  // The loader resolves to a factory: each call of it makes a proxy with its own frames over the
  // shared client.
  setVideoSourceLoader(async () => () => new VideoFrameProxy(media))
  setExrLoader(async (url) => (await import('../../media/exr/load-exr-image.ts')).loadExrImage(url))
  setSvgRasterizer((blob, hiRes, part) => media.request({ kind: 'svg', blob, hiRes, ...(part && { part }) }))
  setAudioDecoder(async (request) => (await media.request({ kind: 'analysis', request })).data)
  registerBuiltinFonts()
}
