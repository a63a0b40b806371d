import type { Composition } from '../../../document/records/document-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'

/** Compositions of which the first is looked at and the others may be shown in it. */
export type Scene = readonly [Composition, ...Composition[]]

/** The scene with one layer, effect or switch less. */
function simplerScenes(scene: Scene): Scene[] {
  const withComp = (comp: Composition, changes: Partial<Composition>) =>
    scene.map((other) => (other === comp ? { ...comp, ...changes } : other)) as unknown as Scene
  return scene.flatMap((comp) => {
    const { layers, motionBlur } = comp
    const withLayer = (layer: Layer, changes: Partial<Layer>) =>
      withComp(comp, { layers: layers.map((other) => (other === layer ? { ...layer, ...changes } : other)) })
    return [
      ...layers.map((layer) => withComp(comp, { layers: layers.filter((other) => other !== layer) })),
      ...layers.flatMap((layer) =>
        layer.effects.map((effect) => withLayer(layer, { effects: layer.effects.filter((other) => other !== effect) })),
      ),
      ...layers.flatMap((layer) => (layer.motionBlur ? [withLayer(layer, { motionBlur: false })] : [])),
      ...layers.flatMap((layer) => (layer.parentId ? [withLayer(layer, { parentId: null })] : [])),
      ...(motionBlur.enabled ? [withComp(comp, { motionBlur: { ...motionBlur, enabled: false } })] : []),
    ]
  })
}

/** Takes away from a scene what its fault doesn't need. */
export async function smallestScene(scene: Scene, isFaulty: (scene: Scene) => Promise<boolean>): Promise<Scene> {
  for (const simpler of simplerScenes(scene)) {
    if (await isFaulty(simpler)) return smallestScene(simpler, isFaulty)
  }
  return scene
}

/** Its layers as one can rebuild them by hand. */
export function describeScene([comp, ...others]: Scene): string {
  return comp.layers
    .map(({ type, transform, effects, props, ...layer }) => {
      const values = Object.entries(transform).map(([name, { value }]) => [name, value])
      const applied = effects.map(({ effectId, params }) => [
        effectId,
        Object.fromEntries(Object.entries(params).map(([name, { value }]) => [name, value])),
      ])
      const { id, parentId, matteLayerId, adjustment, threeD, continuousRaster, blendMode, visible } = layer
      const flags = { id, parentId, matteLayerId, adjustment, threeD, continuousRaster, blendMode, visible }
      const child = props.type === 'precomp' && others.find((other) => other.id === props.precomp.compId)
      const shown = child ? `\n  shows ${describeScene([child, ...others.filter((other) => other !== child)])}` : ''
      return `${type} ${JSON.stringify({ ...flags, ...Object.fromEntries(values) })} ${JSON.stringify(applied)}${shown}`
    })
    .join('\n')
}
