/*
 * Turns a particle picture into instanced WebGL draws, blended over a render target. A draw fills
 * one reused array with the particles that can be seen, copies it to a single GPU buffer, then
 * goes through the groups in slices, yielding after each slice. Because that array and buffer are
 * shared by all draws of a renderer, one draw has to finish before the next one starts.
 */
import type { Steps } from '../../../base/cooperative-tasks.ts'
import type { RenderTarget } from '../../compositor/engine/frame-types.ts'
import { countDrawnPixels } from '../../compositor/gpu/gpu-work.ts'
import { unitePixels } from '../../compositor/gpu/pixel-rect.ts'
import type { ProgramCache } from '../../compositor/gpu/program-cache.ts'
import { particleParam } from '../../effects/catalogue/particle-emitter.ts'
import {
  FLOATS_PER_PARTICLE,
  type ParticleGroup,
  ParticleInstances,
  type ParticlePicture,
} from './particle-instances.ts'
import { PARTICLE_FRAG, PARTICLE_VERTEX } from './particle-shaders.ts'

/** Drawn at once, before the GPU may be given time. */
const PIXELS_PER_STEP = 2 * 1024 * 1024
const STRIDE = 4 * FLOATS_PER_PARTICLE
/**
 * A location is null where the linked program doesn't use the uniform; WebGL ignores values set on
 * null.
 */
type Uniforms = Record<(typeof UNIFORMS)[number], WebGLUniformLocation | null>
const UNIFORMS = ['uSize', 'uMatrix', 'uTranslation', 'uPixel', 'uShape', 'uSprite'] as const

/** Draws particles as instances of one square each. */
export class ParticleRenderer {
  readonly #gl: WebGL2RenderingContext
  readonly #program: WebGLProgram
  readonly #uniforms: Uniforms
  readonly #vertexArray: WebGLVertexArrayObject
  readonly #buffer: WebGLBuffer
  #bufferBytes = 0
  readonly #instances = new ParticleInstances()

  constructor(gl: WebGL2RenderingContext, programs: ProgramCache) {
    this.#gl = gl
    this.#program = linkParticleProgram(gl, programs)
    const locations = UNIFORMS.map((name) => [name, gl.getUniformLocation(this.#program, name)])
    this.#uniforms = Object.fromEntries(locations) as Uniforms
    this.#vertexArray = gl.createVertexArray()
    this.#buffer = gl.createBuffer()
  }

  /** Draws over what the target holds, which is and stays premultiplied. */
  *draw(target: RenderTarget, picture: ParticlePicture): Steps<void> {
    const instances = this.#instances
    // Filling and uploading run without a pause, so others get a turn first.
    yield
    instances.fill(picture)
    const region = instances.region(target.width, target.height)
    const total = instances.groups.reduce((sum, { count }) => sum + count, 0)
    if (!region || total === 0) return
    this.#upload(instances)
    const perStep = Math.max(1, Math.floor((PIXELS_PER_STEP * total) / Math.max(1, instances.pixels)))
    // The region covers the particles of all groups, so one union is enough for every slice.
    const drawn = unitePixels(target.drawn, region)
    // With layers as particles, those of a later layer cover those of an earlier one, whatever the
    // order of emission. Groups without a sprite then have a count of 0 and are passed over.
    for (const group of instances.groups) {
      for (let start = 0; start < group.count; start += perStep) {
        const count = Math.min(perStep, group.count - start)
        this.#drawGroup(target, picture, group, group.first + start, count)
        target.drawn = drawn
        countDrawnPixels(this.#gl, (instances.pixels * count) / total, 1)
        yield
      }
    }
  }

  destroy(): void {
    this.#gl.deleteBuffer(this.#buffer)
    this.#gl.deleteVertexArray(this.#vertexArray)
    this.#gl.deleteProgram(this.#program)
  }

  #upload({ data, groups }: ParticleInstances) {
    const gl = this.#gl
    // Groups keep room for particles that were left out, so the end of the last one counts, not
    // the total. With 3 particles from 0 and 2 from 5, 7 places are uploaded though 5 are drawn.
    const used = Math.max(...groups.map(({ first, count }) => first + count))
    gl.bindBuffer(gl.ARRAY_BUFFER, this.#buffer)
    // The GPU's buffer only grows, to the size of the whole array, so most pictures need no new
    // storage.
    if (data.byteLength > this.#bufferBytes) {
      gl.bufferData(gl.ARRAY_BUFFER, data.byteLength, gl.DYNAMIC_DRAW)
      this.#bufferBytes = data.byteLength
    }
    gl.bufferSubData(gl.ARRAY_BUFFER, 0, data, 0, used * FLOATS_PER_PARTICLE)
    gl.bindBuffer(gl.ARRAY_BUFFER, null)
  }

  #drawGroup(target: RenderTarget, picture: ParticlePicture, group: ParticleGroup, first: number, count: number) {
    const gl = this.#gl
    // All state is set again for each slice, since others may have used the context during a
    // yield.
    gl.bindFramebuffer(gl.FRAMEBUFFER, target.fbo)
    gl.viewport(0, 0, target.width, target.height)
    gl.useProgram(this.#program)
    this.#setUniforms(target, picture)
    gl.activeTexture(gl.TEXTURE0)
    gl.bindTexture(gl.TEXTURE_2D, group.sprite?.texture ?? null)
    gl.bindVertexArray(this.#vertexArray)
    this.#pointAttributes(first)
    gl.enable(gl.BLEND)
    // Suits premultiplied colour: alpha 0.25 over 0.5 gives 0.25 + 0.5 * 0.75 = 0.625.
    gl.blendFunc(gl.ONE, gl.ONE_MINUS_SRC_ALPHA)
    try {
      gl.drawArraysInstanced(gl.TRIANGLES, 0, 6, count)
    } finally {
      gl.disable(gl.BLEND)
      gl.bindVertexArray(null)
    }
  }

  #setUniforms({ width, height }: RenderTarget, { matrix, params }: ParticlePicture) {
    const gl = this.#gl
    const uniforms = this.#uniforms
    const [a, b, c, d, e, f] = matrix
    gl.uniform2f(uniforms.uSize, width, height)
    gl.uniform4f(uniforms.uMatrix, a, b, c, d)
    gl.uniform2f(uniforms.uTranslation, e, f)
    // The length of a picture's pixel in the particles' own units, by the axis that is enlarged
    // more: scales of 2 and 4 give 0.25. The lower limit avoids dividing by zero when the matrix
    // flattens everything.
    gl.uniform1f(uniforms.uPixel, 1 / Math.max(1e-6, Math.hypot(a, b), Math.hypot(c, d)))
    gl.uniform1i(uniforms.uShape, Math.round(particleParam(params, 'shape')))
    gl.uniform1i(uniforms.uSprite, 0)
  }

  #pointAttributes(first: number) {
    const gl = this.#gl
    gl.bindBuffer(gl.ARRAY_BUFFER, this.#buffer)
    for (const [location, size, offset] of [
      [0, 4, 0],
      [1, 4, 16],
      [2, 1, 32],
    ] as const) {
      gl.enableVertexAttribArray(location)
      // WebGL 2 draws have no first instance, so the pointers move instead: from particle 10, the
      // second attribute starts at 10 * 48 + 16 = 496 bytes.
      gl.vertexAttribPointer(location, size, gl.FLOAT, false, STRIDE, first * STRIDE + offset)
      gl.vertexAttribDivisor(location, 1)
    }
    // The vertex array keeps its own reference to the buffer, so this unbinding doesn't affect it.
    gl.bindBuffer(gl.ARRAY_BUFFER, null)
  }
}

function linkParticleProgram(gl: WebGL2RenderingContext, programs: ProgramCache): WebGLProgram {
  const shaders = [programs.compile(gl.VERTEX_SHADER, PARTICLE_VERTEX)]
  const program = gl.createProgram()
  try {
    // Compiled inside the try, so that a failure here still frees the program and the vertex
    // shader.
    shaders.push(programs.compile(gl.FRAGMENT_SHADER, PARTICLE_FRAG))
    for (const shader of shaders) gl.attachShader(program, shader)
    gl.linkProgram(program)
    if (gl.getProgramParameter(program, gl.LINK_STATUS)) return program
    throw new Error(`Particle link: ${gl.getProgramInfoLog(program)}`)
  } catch (error) {
    gl.deleteProgram(program)
    throw error
  } finally {
    // A linked program keeps working after its shaders are deleted; WebGL frees them along with
    // it.
    for (const shader of shaders) gl.deleteShader(shader)
  }
}
