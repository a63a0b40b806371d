import { poolBytes } from './target-pool-registry.ts'
import { retainedTextureBytes } from './texture-retention.ts'

const callbacks = new Map<WebGL2RenderingContext, Set<() => number>>()

/** Adds bytes that neither pools nor retained textures hold. Returns the function that withdraws them. */
export function registerGpuFootprint(gl: WebGL2RenderingContext, bytes: () => number): () => void {
  let own = callbacks.get(gl)
  if (!own) callbacks.set(gl, (own = new Set()))
  own.add(bytes)
  return () => {
    own.delete(bytes)
    if (own.size === 0 && callbacks.get(gl) === own) callbacks.delete(gl)
  }
}

export function gpuFootprintBytes(gl: WebGL2RenderingContext): number {
  let total = poolBytes(gl) + retainedTextureBytes(gl)
  for (const bytes of callbacks.get(gl) ?? []) total += bytes()
  return total
}

export function otherContextsGpuBytes(gl: WebGL2RenderingContext | null): number {
  let total = 0
  // A lost context has given all back.
  for (const other of callbacks.keys()) if (other !== gl && !other.isContextLost()) total += gpuFootprintBytes(other)
  return total
}

export function textureBytes(width: number, height: number, bytesPerPixel: number, mipmapped: boolean): number {
  if (!(width > 0 && height > 0)) return 0
  const bytes = width * height * bytesPerPixel
  return mipmapped ? Math.ceil((bytes * 4) / 3) : bytes
}
