import type { Steps } from '../../../base/cooperative-tasks.ts'
import {
  FLOATS_PER_PARTICLE,
  type ParticleGroup,
  ParticleInstances,
  type ParticlePicture,
  PARTICLES_PER_ROW,
} from '../../content/particles/particle-instances.ts'
import { PARTICLE_FRAG, PARTICLE_VERTEX } from '../../content/particles/particle-shaders.ts'
import { particleParam } from '../../effects/catalogue/particle-emitter.ts'
import type { RenderTarget } from '../../gpu/gpu-types.ts'
import { countDrawnPixels } from '../../gpu/gpu-work.ts'
import { unitePixels } from '../../gpu/pixel-rect.ts'
import type { ProgramCache } from '../../gpu/program-cache.ts'
import { createLinearTexture } from '../../gpu/render-target.ts'

/** Drawn at once, before the GPU may be given time. */
const PIXELS_PER_STEP = 1024 * 1024
const TEXELS_PER_ROW = (FLOATS_PER_PARTICLE / 4) * PARTICLES_PER_ROW
type Uniforms = Record<(typeof UNIFORMS)[number], WebGLUniformLocation | null>
const UNIFORMS = ['uSize', 'uMatrix', 'uTranslation', 'uPixel', 'uShape', 'uSprite', 'uParticles', 'uFirst'] as const

/** Draws the particles of a picture with one call, or with one for each layer that they show. */
export class ParticleRenderer {
  readonly #gl: WebGL2RenderingContext
  readonly #program: WebGLProgram
  readonly #uniforms: Uniforms
  readonly #texture: WebGLTexture
  /** Of the texture. */
  #rows = 0
  readonly #instances = new ParticleInstances()

  constructor(gl: WebGL2RenderingContext, programs: ProgramCache) {
    this.#gl = gl
    this.#program = linkParticleProgram(gl, programs)
    const locations = UNIFORMS.map((name) => [name, gl.getUniformLocation(this.#program, name)])
    this.#uniforms = Object.fromEntries(locations) as Uniforms
    this.#texture = createDataTexture(gl)
  }

  /** Draws over what the target holds, which is and stays premultiplied. */
  *draw(target: RenderTarget, picture: ParticlePicture): Steps<void> {
    const instances = this.#instances
    yield
    instances.fill(picture)
    const region = instances.region(target.width, target.height)
    const total = instances.groups.reduce((sum, { count }) => sum + count, 0)
    if (!region || total === 0) return
    this.#upload(instances)
    const perStep = Math.max(1, Math.floor((PIXELS_PER_STEP * total) / instances.cost))
    const drawn = unitePixels(target.drawn, region)
    for (const group of instances.groups) {
      for (let start = 0; start < group.count; start += perStep) {
        const count = Math.min(perStep, group.count - start)
        this.#drawGroup(target, picture, group, group.first + start, count)
        target.drawn = drawn
        countDrawnPixels(this.#gl, (instances.cost * count) / total, 1)
        yield
      }
    }
  }

  destroy(): void {
    this.#gl.deleteTexture(this.#texture)
    this.#gl.deleteProgram(this.#program)
  }

  #upload({ data, groups }: ParticleInstances) {
    const gl = this.#gl
    const used = Math.max(...groups.map(({ first, count }) => first + count))
    const rows = data.length / FLOATS_PER_PARTICLE / PARTICLES_PER_ROW
    gl.bindTexture(gl.TEXTURE_2D, this.#texture)
    if (rows > this.#rows) {
      gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA32F, TEXELS_PER_ROW, rows, 0, gl.RGBA, gl.FLOAT, null)
      this.#rows = rows
    }
    const usedRows = Math.ceil(used / PARTICLES_PER_ROW)
    gl.texSubImage2D(gl.TEXTURE_2D, 0, 0, 0, TEXELS_PER_ROW, usedRows, gl.RGBA, gl.FLOAT, data)
  }

  #drawGroup(target: RenderTarget, picture: ParticlePicture, group: ParticleGroup, first: number, count: number) {
    const gl = this.#gl
    gl.bindFramebuffer(gl.FRAMEBUFFER, target.fbo)
    gl.viewport(0, 0, target.width, target.height)
    gl.useProgram(this.#program)
    this.#setUniforms(target, picture)
    gl.activeTexture(gl.TEXTURE0)
    gl.bindTexture(gl.TEXTURE_2D, group.sprite?.texture ?? null)
    gl.activeTexture(gl.TEXTURE1)
    gl.bindTexture(gl.TEXTURE_2D, this.#texture)
    gl.uniform1i(this.#uniforms.uFirst, first)
    gl.enable(gl.BLEND)
    gl.blendFunc(gl.ONE, gl.ONE_MINUS_SRC_ALPHA)
    try {
      gl.drawArrays(gl.TRIANGLES, 0, 6 * count)
    } finally {
      gl.disable(gl.BLEND)
      gl.bindTexture(gl.TEXTURE_2D, null)
      gl.activeTexture(gl.TEXTURE0)
    }
  }

  #setUniforms({ width, height }: RenderTarget, { matrix, params }: ParticlePicture) {
    const gl = this.#gl
    const uniforms = this.#uniforms
    const [a, b, c, d, e, f] = matrix
    gl.uniform2f(uniforms.uSize, width, height)
    gl.uniform4f(uniforms.uMatrix, a, b, c, d)
    gl.uniform2f(uniforms.uTranslation, e, f)
    gl.uniform1f(uniforms.uPixel, 1 / Math.max(1e-6, Math.hypot(a, b), Math.hypot(c, d)))
    gl.uniform1i(uniforms.uShape, Math.round(particleParam(params, 'shape')))
    gl.uniform1i(uniforms.uSprite, 0)
    gl.uniform1i(uniforms.uParticles, 1)
  }
}

function createDataTexture(gl: WebGL2RenderingContext): WebGLTexture {
  const texture = createLinearTexture(gl)
  gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MIN_FILTER, gl.NEAREST)
  gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MAG_FILTER, gl.NEAREST)
  return texture
}

function linkParticleProgram(gl: WebGL2RenderingContext, programs: ProgramCache): WebGLProgram {
  const shaders = [programs.compile(gl.VERTEX_SHADER, PARTICLE_VERTEX)]
  const program = gl.createProgram()
  try {
    shaders.push(programs.compile(gl.FRAGMENT_SHADER, PARTICLE_FRAG))
    for (const shader of shaders) gl.attachShader(program, shader)
    gl.linkProgram(program)
    if (gl.getProgramParameter(program, gl.LINK_STATUS)) return program
    throw new Error(`Particle link: ${gl.getProgramInfoLog(program)}`)
  } catch (error) {
    gl.deleteProgram(program)
    throw error
  } finally {
    for (const shader of shaders) gl.deleteShader(shader)
  }
}
