import type { PassUniforms } from '../../../document/effects/effect-types.ts'

/** The formats of render targets; float frames use rgba32f. */
export type TargetFormat = 'rgba8' | 'rgba16f' | 'rgba32f'

/** One colour texture with its framebuffer. Holds straight alpha. */
export interface RenderTarget {
  texture: WebGLTexture
  fbo: WebGLFramebuffer
}

/** A framebuffer that somebody else owns, such as the canvas (null). */
export interface OutsideTarget {
  fbo: WebGLFramebuffer | null
  width: number
  height: number
  flipY?: boolean
}

export interface PassOptions {
  width?: number
  height?: number
  flipY?: boolean
}

/** Draws one program over a whole target. Up to three inputs are bound to uTex0, uTex1 and uTex2. */
export type RunPass = (
  target: RenderTarget | OutsideTarget | null,
  key: string,
  fragmentSource: string,
  uniforms: PassUniforms,
  inputs: readonly (WebGLTexture | null)[],
  options?: PassOptions,
) => void
