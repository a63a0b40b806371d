/** An allocation failed or the context was lost. Its message can be shown to the user. */
export class GpuMemoryError extends Error {
  override readonly name = 'GpuMemoryError'

  constructor(message = 'GPU render-target allocation failed.') {
    super(message)
  }
}

const MEMORY_FAILURE = /out.of.memory|context.?lost|gpu.*allocation failed/i

/** Also recognises the failures of drivers and browsers, which come as plain errors. */
export function isGpuMemoryError(error: unknown): boolean {
  if (error instanceof GpuMemoryError) return true
  return error instanceof Error && (error.name === 'GpuMemoryError' || MEMORY_FAILURE.test(error.message))
}
