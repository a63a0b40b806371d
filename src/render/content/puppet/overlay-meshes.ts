import { createStore } from '../../../base/observable-store.ts'

/** A deformed puppet, in the layer's own pixels, as the pin tool shows it. Points are pairs of x and y. */
export interface PuppetOverlayMesh {
  verts: Float32Array
  /** The same points before any pin was moved. */
  rest: Float32Array
  /** Of the layer's content: three points each. */
  tris: Uint16Array | Uint32Array
  /** All that are drawn. */
  surfaceTris: Uint16Array | Uint32Array
}

const store = createStore({ value: 0 })

/** By layer id. Whoever changes it calls `puppetOverlayVersion.bump`. */
export const PUPPET_OVERLAY_MESHES = new Map<string, PuppetOverlayMesh>()

export const puppetOverlayVersion = {
  get: store.get,
  subscribe: store.subscribe,
  get value(): number {
    return store.get().value
  },
  bump: (): void => store.set(({ value }) => ({ value: value + 1 })),
}

export function replaceOverlayMeshes(meshes: Iterable<readonly [layerId: string, mesh: PuppetOverlayMesh]>): void {
  const hadAny = PUPPET_OVERLAY_MESHES.size > 0
  PUPPET_OVERLAY_MESHES.clear()
  for (const [layerId, mesh] of meshes) PUPPET_OVERLAY_MESHES.set(layerId, mesh)
  if (hadAny || PUPPET_OVERLAY_MESHES.size > 0) puppetOverlayVersion.bump()
}
