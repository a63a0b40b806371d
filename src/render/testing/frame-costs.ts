/** What one frame asked of the GPU. */
interface FrameCosts {
  passes: number
  /** Drawn by passes, copied and cleared. */
  drawnPixels: number
  copiedPixels: number
  clearedPixels: number
  allocatedBytes: number
  uploads: number
  readBacks: number
}

type Call = (...args: never[]) => unknown

/** Watches the context while `draw` runs. Slows it down, so time is measured apart. */
export async function measureFrame(gl: WebGL2RenderingContext, draw: () => Promise<void>): Promise<FrameCosts> {
  const costs: FrameCosts = {
    passes: 0,
    drawnPixels: 0,
    copiedPixels: 0,
    clearedPixels: 0,
    allocatedBytes: 0,
    uploads: 0,
    readBacks: 0,
  }
  const area = (parameter: GLenum) => {
    const [, , width, height] = gl.getParameter(parameter) as Int32Array
    return width! * height!
  }
  const coveredPixels = () => area(gl.isEnabled(gl.SCISSOR_TEST) ? gl.SCISSOR_BOX : gl.VIEWPORT)
  const watchers: Record<string, (...args: number[]) => void> = {
    drawArrays() {
      costs.passes++
      costs.drawnPixels += coveredPixels()
    },
    clearBufferfv: () => (costs.clearedPixels += coveredPixels()),
    blitFramebuffer: (x0, y0, x1, y1) => (costs.copiedPixels += (x1! - x0!) * (y1! - y0!)),
    readPixels: () => costs.readBacks++,
    texImage2D(...args) {
      const isEmpty = args.length === 9 && args[8] === null
      if (isEmpty) costs.allocatedBytes += args[3]! * args[4]! * bytesOf(gl, args[2]!)
      else costs.uploads++
    },
  }
  const methods = gl as unknown as Record<string, Call>
  for (const [name, watch] of Object.entries(watchers)) {
    const original = methods[name]!
    methods[name] = (...args: never[]) => {
      watch(...args)
      return original.apply(gl, args)
    }
  }
  try {
    await draw()
  } finally {
    // The methods proper are those of the prototype.
    for (const name in watchers) delete methods[name]
  }
  return costs
}

function bytesOf(gl: WebGL2RenderingContext, format: number): number {
  if (format === gl.RGBA32F) return 16
  return format === gl.RGBA16F ? 8 : 4
}
