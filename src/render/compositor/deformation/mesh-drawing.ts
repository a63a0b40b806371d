import type { Steps } from '../../../base/cooperative-tasks.ts'
import type { Rect } from '../../../document/records/value-types.ts'
import { sumFormat } from '../../gpu/gpu-context.ts'
import type { RenderTarget } from '../../gpu/gpu-types.ts'
import { countDrawnPixels } from '../../gpu/gpu-work.ts'
import { ALPHA_GLSL, PASS_HEAD_GLSL } from '../../gpu/pass-glsl.ts'
import { packSlots } from '../../gpu/pass-uniforms.ts'
import { unitePixels } from '../../gpu/pixel-rect.ts'
import { type EngineContext, type FrameTargets, withTargets } from '../engine/engine-context.ts'
import { runMergeStack } from '../passes/stack-passes.ts'
import { shownTriangles, type DeformedMesh } from './shown-triangles.ts'

const MESH_VERTEX_GLSL = `#version 300 es
layout(location = 0) in vec2 aRest;
layout(location = 1) in vec2 aPlace;
uniform vec2 uSize;
out vec2 vSource;
void main() {
  vSource = aRest;
  gl_Position = vec4(aPlace / uSize * 2.0 - 1.0, 0.0, 1.0);
}
`

// uTex0 the picture, premultiplied as the result is. Beyond the picture there is nothing, so that its borders are smooth
// too.
const MESH_FRAGMENT_GLSL = `#version 300 es
precision highp float;
precision highp sampler2D;
uniform sampler2D uTex0;
uniform float uErases;
in vec2 vSource;
out vec4 outColor;
const float BLUR = 0.04;
vec4 smoothed(vec2 position) {
  // GPUs place vertices only so finely. What is moved by whole pixels, or not at all, must stay sharp all the same.
  vec2 nearest = round(position - 0.5);
  vec2 off = position - 0.5 - nearest;
  vec2 p = nearest + sign(off) * max(abs(off) - BLUR, 0.0) * (0.5 / (0.5 - BLUR));
  vec2 size = vec2(textureSize(uTex0, 0));
  vec2 inside = clamp(min(p + 1.0, size - p), 0.0, 1.0);
  return textureLod(uTex0, (p + 0.5) / size, 0.0) * inside.x * inside.y;
}
void main() {
  if (uErases > 0.5) { outColor = vec4(0.0); return; }
  // Where the picture is squeezed, a pixel shows the mean of all that falls on it. Triangles thinner than a pixel show
  // what lies in their middle: around it are other triangles.
  vec2 across = dFdx(vSource);
  vec2 down = dFdy(vSource);
  across *= min(1.0, 36.0 / max(dot(across, across), 1e-6));
  down *= min(1.0, 36.0 / max(dot(down, down), 1e-6));
  ivec2 count = ivec2(clamp(ceil(vec2(length(across), length(down)) - 0.3), 1.0, 6.0));
  vec4 sum = vec4(0.0);
  for (int y = 0; y < count.y; y++) {
    for (int x = 0; x < count.x; x++) {
      vec2 part = (vec2(x, y) + 0.5) / vec2(count) - 0.5;
      sum += smoothed(vSource + part.x * across + part.y * down);
    }
  }
  outColor = sum / float(count.x * count.y);
}
`

// uTex0 a picture, straight; writes it premultiplied.
const PREMULTIPLY_FRAG = `${PASS_HEAD_GLSL}${ALPHA_GLSL}
void main() { outColor = premultiplied(texelFetch(uTex0, ivec2(gl_FragCoord.xy), 0)); }
`

interface MeshProgram {
  program: WebGLProgram
  uSize: WebGLUniformLocation | null
  uTex0: WebGLUniformLocation | null
  uErases: WebGLUniformLocation | null
  vertexArray: WebGLVertexArrayObject
  rest: WebGLBuffer
  places: WebGLBuffer
  indices: WebGLBuffer
}

/** Draws pictures through meshes. */
export class MeshDrawing {
  readonly #engine: EngineContext
  #program: MeshProgram | null = null

  constructor(engine: EngineContext) {
    this.#engine = engine
  }

  /** The picture bent by the mesh. Where triangles lie over each other, later ones are on top. */
  draw(picture: RenderTarget, mesh: DeformedMesh): Steps<RenderTarget> {
    return withTargets(this.#engine, (own) => this.#steps(own, picture, mesh))
  }

  *#steps(own: FrameTargets, picture: RenderTarget, mesh: DeformedMesh): Steps<RenderTarget> {
    yield
    const engine = this.#engine
    const { width, height } = engine.scope
    const output = own.next()
    const shown = mesh.coversAll ? shownTriangles(mesh, picture, { width, height }) : everything(mesh, width, height)
    if (!shown.region) return output
    const format = sumFormat(engine.gl, engine.frame.isFloat)
    const sum = own.acquire(width, height, format)
    const kept = mesh.coversAll ? null : picture.drawn
    const premultiply = (target: RenderTarget, region: Rect | null) =>
      engine.pass(target, 'premultiply', PREMULTIPLY_FRAG, packSlots({}), [picture.drawnTexture], { region })
    premultiply(sum, kept)
    // One pass more, so that the GPU's own filter can be used.
    const source = own.acquire(picture.width, picture.height, format)
    premultiply(source, picture.drawn)
    this.#drawTriangles(source, sum, { ...mesh, tris: shown.tris })
    sum.drawn = unitePixels(shown.region, kept)
    countDrawnPixels(engine.gl, shown.region.w, shown.region.h)
    runMergeStack(engine.pass, sum, null, output)
    return output
  }

  #drawTriangles(picture: RenderTarget, sum: RenderTarget, mesh: DeformedMesh): void {
    const { gl } = this.#engine
    const own = (this.#program ??= createMeshProgram(this.#engine))
    // Taking them may clear them, which binds other framebuffers.
    const [texture, framebuffer] = [picture.texture, sum.fbo]
    gl.bindFramebuffer(gl.FRAMEBUFFER, framebuffer)
    gl.viewport(0, 0, sum.width, sum.height)
    gl.useProgram(own.program)
    gl.activeTexture(gl.TEXTURE0)
    gl.bindTexture(gl.TEXTURE_2D, texture)
    gl.uniform1i(own.uTex0, 0)
    gl.uniform2f(own.uSize, sum.width, sum.height)
    gl.bindVertexArray(own.vertexArray)
    try {
      upload(gl, gl.ARRAY_BUFFER, own.rest, mesh.rest)
      upload(gl, gl.ELEMENT_ARRAY_BUFFER, own.indices, mesh.tris)
      const indexType = mesh.tris instanceof Uint32Array ? gl.UNSIGNED_INT : gl.UNSIGNED_SHORT
      const drawAt = (places: Float32Array, erases: boolean) => {
        upload(gl, gl.ARRAY_BUFFER, own.places, places)
        gl.uniform1f(own.uErases, erases ? 1 : 0)
        gl.drawElements(gl.TRIANGLES, mesh.tris.length, indexType, 0)
      }
      if (!mesh.coversAll) drawAt(mesh.rest, true)
      gl.enable(gl.BLEND)
      gl.blendFunc(gl.ONE, gl.ONE_MINUS_SRC_ALPHA)
      drawAt(mesh.places, false)
    } finally {
      gl.disable(gl.BLEND)
      gl.bindVertexArray(null)
    }
  }

  destroy(): void {
    const own = this.#program
    this.#program = null
    if (!own) return
    const { gl } = this.#engine
    gl.deleteProgram(own.program)
    gl.deleteVertexArray(own.vertexArray)
    for (const buffer of [own.rest, own.places, own.indices]) gl.deleteBuffer(buffer)
  }
}

function everything({ tris }: DeformedMesh, w: number, h: number): { tris: DeformedMesh['tris']; region: Rect } {
  return { tris, region: { x: 0, y: 0, w, h } }
}

function upload(gl: WebGL2RenderingContext, kind: GLenum, buffer: WebGLBuffer, data: ArrayBufferView) {
  gl.bindBuffer(kind, buffer)
  gl.bufferData(kind, data as ArrayBufferView<ArrayBuffer>, gl.DYNAMIC_DRAW)
}

function createMeshProgram({ gl, programs }: EngineContext): MeshProgram {
  const program = programs.link(
    'mesh',
    programs.compile(gl.VERTEX_SHADER, MESH_VERTEX_GLSL),
    programs.compile(gl.FRAGMENT_SHADER, MESH_FRAGMENT_GLSL),
  )
  const own = {
    program,
    uSize: gl.getUniformLocation(program, 'uSize'),
    uTex0: gl.getUniformLocation(program, 'uTex0'),
    uErases: gl.getUniformLocation(program, 'uErases'),
    vertexArray: gl.createVertexArray(),
    rest: gl.createBuffer(),
    places: gl.createBuffer(),
    indices: gl.createBuffer(),
  }
  gl.bindVertexArray(own.vertexArray)
  for (const [location, buffer] of [own.rest, own.places].entries()) {
    gl.bindBuffer(gl.ARRAY_BUFFER, buffer)
    gl.enableVertexAttribArray(location)
    gl.vertexAttribPointer(location, 2, gl.FLOAT, false, 0, 0)
  }
  gl.bindBuffer(gl.ELEMENT_ARRAY_BUFFER, own.indices)
  gl.bindVertexArray(null)
  return own
}
