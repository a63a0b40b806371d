import type { Project } from './document-types.ts'
import type { Layer } from './layer-types.ts'
import { isConnectorOrHull } from './value-predicates.ts'

export function isCameraLayer(layer: Layer): boolean {
  return layer.type === 'camera'
}

export function canLayerBe3D(layer: Layer): boolean {
  return isCameraLayer(layer) || (layer.type !== 'audio' && !isConnectorOrHull(layer))
}

export function isLayer3D(layer: Layer): boolean {
  return isCameraLayer(layer) || (layer.threeD === true && canLayerBe3D(layer))
}

export function projectUses3D(project: Project): boolean {
  return project.compositions.some((comp) => comp.layers.some(isLayer3D))
}
