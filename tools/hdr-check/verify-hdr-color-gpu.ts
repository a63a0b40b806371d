import type { HdrCheckCase, HdrCheckPayload, HdrCheckResult } from './check-types.ts'

/**
 * Runs every case on this machine's GPU, in float targets. Throws when a program doesn't build or a pixel differs. Its
 * text is put into the page, so it uses nothing from outside itself.
 */
export function verifyHdrColorGpu({ vertex, vertexShaders, shaders, cases }: HdrCheckPayload): HdrCheckResult {
  const SIDE = 2
  const gl = document.createElement('canvas').getContext('webgl2')
  if (!gl?.getExtension('EXT_color_buffer_float')) throw new Error('Float WebGL2 targets required')

  const compile = (type: GLenum, source: string) => {
    const shader = gl.createShader(type)!
    gl.shaderSource(shader, source)
    gl.compileShader(shader)
    if (!gl.getShaderParameter(shader, gl.COMPILE_STATUS)) throw new Error(gl.getShaderInfoLog(shader) ?? '')
    return shader
  }

  const sharedVertexShader = compile(gl.VERTEX_SHADER, vertex)
  const link = (key: string, source: string) => {
    const own = vertexShaders[key]
    const vertexShader = own ? compile(gl.VERTEX_SHADER, own) : sharedVertexShader
    const fragmentShader = compile(gl.FRAGMENT_SHADER, source)
    const program = gl.createProgram()
    gl.attachShader(program, vertexShader)
    gl.attachShader(program, fragmentShader)
    gl.linkProgram(program)
    gl.deleteShader(fragmentShader)
    if (own) gl.deleteShader(vertexShader)
    if (!gl.getProgramParameter(program, gl.LINK_STATUS)) throw new Error(`${key}: ${gl.getProgramInfoLog(program)}`)
    return program
  }

  const createTexture = (pixels: Float32Array | null) => {
    const texture = gl.createTexture()
    gl.bindTexture(gl.TEXTURE_2D, texture)
    gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA32F, SIDE, SIDE, 0, gl.RGBA, gl.FLOAT, pixels)
    for (const filter of [gl.TEXTURE_MIN_FILTER, gl.TEXTURE_MAG_FILTER]) {
      gl.texParameteri(gl.TEXTURE_2D, filter, gl.NEAREST)
    }
    for (const wrap of [gl.TEXTURE_WRAP_S, gl.TEXTURE_WRAP_T]) {
      gl.texParameteri(gl.TEXTURE_2D, wrap, gl.CLAMP_TO_EDGE)
    }
    return texture
  }

  const attach = (texture: WebGLTexture) => {
    gl.framebufferTexture2D(gl.FRAMEBUFFER, gl.COLOR_ATTACHMENT0, gl.TEXTURE_2D, texture, 0)
    if (gl.checkFramebufferStatus(gl.FRAMEBUFFER) !== gl.FRAMEBUFFER_COMPLETE) {
      throw new Error('Incomplete float framebuffer')
    }
  }

  const draw = ({ name, pixels, passes }: HdrCheckCase) => {
    let input = createTexture(new Float32Array(pixels))
    let output = createTexture(null)
    for (const { shader, uniforms } of passes) {
      const program = programs.get(shader)!
      attach(output)
      gl.useProgram(program)
      gl.uniform4fv(gl.getUniformLocation(program, 'uBlock'), uniforms)
      gl.uniform1i(gl.getUniformLocation(program, 'uTex0'), 0)
      gl.uniform2f(gl.getUniformLocation(program, 'uTargetSize'), SIDE, SIDE)
      gl.bindTexture(gl.TEXTURE_2D, input)
      gl.drawArrays(gl.TRIANGLES, 0, 3)
      ;[input, output] = [output, input]
    }
    attach(input)
    const drawn = new Float32Array(pixels.length)
    gl.readPixels(0, 0, SIDE, SIDE, gl.RGBA, gl.FLOAT, drawn)
    for (const texture of [input, output]) gl.deleteTexture(texture)
    if (gl.getError() !== gl.NO_ERROR) throw new Error(`${name}: WebGL error`)
    const broken = drawn.findIndex((value) => !Number.isFinite(value))
    if (broken >= 0) throw new Error(`${name}: nonfinite channel ${broken}`)
    return drawn
  }

  const failures: string[] = []
  const compare = (label: string, drawn: Float32Array, expectedAt: (index: number) => number) => {
    drawn.forEach((value, index) => {
      const expected = expectedAt(index)
      const isNear = Math.abs(value - expected) <= 3e-5 * Math.max(1, Math.abs(expected))
      if (!isNear) failures.push(`${label} ${index}: expected ${expected}, got ${value}`)
    })
  }

  const programs = new Map(Object.entries(shaders).map(([key, source]) => [key, link(key, source)]))
  gl.bindVertexArray(gl.createVertexArray())
  const framebuffer = gl.createFramebuffer()
  gl.bindFramebuffer(gl.FRAMEBUFFER, framebuffer)
  gl.viewport(0, 0, SIDE, SIDE)

  const results = new Map<string, Float32Array>()
  for (const one of cases) {
    const { name, pixels, expected, alphaInvariant, matches } = one
    const drawn = draw(one)
    if (expected) compare(`${name} channel`, drawn, (index) => expected[index]!)
    if (alphaInvariant) {
      const expectedAt = (index: number) => (index % 4 === 3 ? pixels[index]! : drawn[index % 4]!)
      compare(`${name} alpha invariance`, drawn, expectedAt)
    }
    if (matches !== undefined) {
      const reference = results.get(matches)
      if (!reference) throw new Error(`Missing reference ${matches}`)
      compare(`${name} channel`, drawn, (index) => reference[index]!)
    }
    results.set(name, drawn)
  }

  gl.deleteFramebuffer(framebuffer)
  for (const program of programs.values()) gl.deleteProgram(program)
  gl.deleteShader(sharedVertexShader)
  gl.getExtension('WEBGL_lose_context')?.loseContext()
  if (failures.length) throw new Error(failures.join('\n'))
  return { passed: cases.length, compiledPrograms: programs.size }
}
