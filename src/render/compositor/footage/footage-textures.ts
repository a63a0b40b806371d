import { textureBytes } from '../../gpu/gpu-footprint.ts'
import { createLinearTexture } from '../../gpu/render-target.ts'
import { forgetMipmaps } from '../../gpu/texture-filter.ts'
import {
  sourceSize,
  uploadFloatTexture,
  uploadImageTexture,
  isOpaqueFrame,
  uploadByteTexture,
} from '../../gpu/texture-uploads.ts'
import type { DrawableSource, VideoSources } from '../engine/video-source-types.ts'
import type { MediaTexture } from '../raster/raster-types.ts'
import type { FramePixels } from './frame-pixels.ts'

interface Picture extends MediaTexture {
  texels: MediaTexture['texels']
  isOpaque: boolean
  readonly assetId: string
  /** Of the decoder's frame; null when it gives none. */
  stamp: number | null
  /** The positions in the medium at which this very frame is shown. */
  readonly positions: Set<string>
  isNeeded: boolean
  bytes: number
}

/**
 * Decoded frames on the GPU. They are found again by their position in the medium, so that neither an edit elsewhere
 * nor the echoes of the next frame decode anything twice. A decoded frame is uploaded once, whoever shows it.
 */
export class FootageTextures {
  readonly #gl: WebGL2RenderingContext
  #pictures: Picture[] = []

  constructor(gl: WebGL2RenderingContext) {
    this.#gl = gl
  }

  get bytes(): number {
    return this.#pictures.reduce((total, { bytes }) => total + bytes, 0)
  }

  /** Begins a frame that needs these positions. Pictures of others may be drawn over. */
  need(positions: ReadonlySet<string>): void {
    for (const picture of this.#pictures) {
      for (const position of picture.positions) if (!positions.has(position)) picture.positions.delete(position)
      picture.isNeeded = picture.positions.size > 0
    }
  }

  find(position: string): MediaTexture | null {
    return this.#pictures.find(({ positions }) => positions.has(position)) ?? null
  }

  /**
   * Takes what the decoder of the asset shows now. `position` is null for a frame that a better one will replace.
   */
  add(
    assetId: string,
    position: string | null,
    frame: DrawableSource | FramePixels | null,
    sources: VideoSources,
  ): MediaTexture {
    const stamp = sources.frameStampOf(assetId)
    const own = this.#pictures.filter((picture) => picture.assetId === assetId)
    let picture = own.find((other) => stamp !== null && other.stamp === stamp)
    if (!picture) {
      picture = own.find(({ isNeeded }) => !isNeeded) ?? this.#create(assetId)
      picture.stamp = null
      this.#fill(picture, frame, sources)
      picture.stamp = stamp
    }
    picture.isNeeded = true
    if (position !== null) picture.positions.add(position)
    return picture
  }

  /** Deletes what the frame turned out not to need. */
  trim(): void {
    this.#keep(({ isNeeded }) => isNeeded)
  }

  evict(assetId: string): void {
    this.#keep((picture) => picture.assetId !== assetId)
  }

  /** Keeps only the pictures of these assets. */
  release(keptAssetIds: ReadonlySet<string>): void {
    this.#keep(({ assetId }) => keptAssetIds.has(assetId))
  }

  #create(assetId: string): Picture {
    const texture = createLinearTexture(this.#gl)
    const empty = { texture, texels: { width: 0, height: 0 }, isOpaque: false }
    const picture: Picture = { ...empty, assetId, stamp: null, positions: new Set(), isNeeded: true, bytes: 0 }
    this.#pictures.push(picture)
    return picture
  }

  #fill(picture: Picture, frame: DrawableSource | FramePixels | null, sources: VideoSources) {
    const gl = this.#gl
    const float = sources.hdrFrameOf(picture.assetId)
    if (float) uploadFloatTexture(gl, picture.texture, float.width, float.height, float.data)
    else if (frame && 'data' in frame) uploadPixels(gl, picture.texture, frame)
    else if (frame) uploadImageTexture(gl, picture.texture, frame)
    forgetMipmaps(picture.texture)
    const size = float ?? (frame && ('data' in frame ? frame : sourceSize(frame))) ?? { width: 0, height: 0 }
    picture.texels = { width: size.width, height: size.height }
    picture.isOpaque = !float && frame !== null && ('data' in frame ? frame.isOpaque : isOpaqueFrame(frame))
    picture.bytes = textureBytes(size.width, size.height, float ? 16 : 4, true)
  }

  #keep(isKept: (picture: Picture) => boolean) {
    for (const picture of this.#pictures) if (!isKept(picture)) this.#gl.deleteTexture(picture.texture)
    this.#pictures = this.#pictures.filter(isKept)
  }
}

function uploadPixels(gl: WebGL2RenderingContext, texture: WebGLTexture, { data, width, height }: FramePixels) {
  if (data instanceof Uint8Array) uploadByteTexture(gl, texture, { data, width, height })
  else uploadImageTexture(gl, texture, data)
}
