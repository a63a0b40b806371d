import type { LayerSurface } from './layer-surface.ts'

/** Layers that are drawn together, the lowest first. A sheet covers those before it, wherever its layers are in space. */
export interface Sheet {
  isFlat: boolean
  /** Whether depth has the layers cover each other, instead of their order. */
  isByDepth: boolean
  surfaces: readonly LayerSurface[]
}

const isFlat = ({ seen }: LayerSurface) => seen.isFlat

/** For a view from any side: the 2D layers are a picture on the composition's plane, and all others stand before it. */
export function sheetsInSpace(surfaces: readonly LayerSurface[]): Sheet[] {
  return [
    { isFlat: true, isByDepth: false, surfaces: surfaces.filter(isFlat) },
    { isFlat: false, isByDepth: true, surfaces: surfaces.filter((surface) => !isFlat(surface)) },
  ]
}

/** As the composition draws them: what isn't in space keeps its place in the stack. */
export function sheetsOfStack(surfaces: readonly LayerSurface[]): Sheet[] {
  const runs: { kind: 'flat' | 'space' | 'adjustment'; members: LayerSurface[] }[] = []
  for (const surface of surfaces) {
    const kind = surface.seen.layer.adjustment ? 'adjustment' : isFlat(surface) ? 'flat' : 'space'
    if (runs.at(-1)?.kind === kind) runs.at(-1)!.members.push(surface)
    else runs.push({ kind, members: [surface] })
  }
  return runs.map(({ kind, members }) => ({
    isFlat: members.every(isFlat),
    isByDepth: kind === 'space',
    surfaces: members,
  }))
}
