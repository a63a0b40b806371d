import type { Project } from './document-types.ts'
import type { Layer } from './layer-types.ts'
import { isConnectorOrHull } from './value-predicates.ts'

export function isCameraLayer(layer: Layer): boolean {
  return layer.type === 'camera'
}

/** Whether the layer has a place in the picture: neither a sound nor a camera. A null has one, though it draws nothing. */
export function isPictureLayer(layer: Layer): boolean {
  return layer.type !== 'audio' && !isCameraLayer(layer)
}

/** Whether the layer can draw anything. */
export function hasPicture(layer: Layer): boolean {
  return isPictureLayer(layer) && !layer.isNull
}

export function canLayerBe3D(layer: Layer): boolean {
  return isCameraLayer(layer) || (isPictureLayer(layer) && !isConnectorOrHull(layer))
}

export function isLayer3D(layer: Layer): boolean {
  return isCameraLayer(layer) || (layer.threeD === true && canLayerBe3D(layer))
}

export function projectUses3D(project: Project): boolean {
  return project.compositions.some((comp) => comp.layers.some(isLayer3D))
}
