/*
 * Builds small scenes with random layers, places and effects. One entry point sets a given effect
 * on a layer near the border, the other mixes layers with mattes, parents, groups and a camera.
 * Both start with openScene, which has to come first because it opens the composition and adds the
 * assets that layers name by id. The helpers hand on ids instead of layers and look layers up in
 * the active composition when they need them, as actions change what is there.
 */
import type { EffectDefinition, EffectParamDefinition } from '../../../document/effects/effect-types.ts'
import { staticProperty, vec2 } from '../../../document/layers/layer-factory.ts'
import type { Asset } from '../../../document/records/document-types.ts'
import type { BlendMode, ShapeKind } from '../../../document/records/layer-types.ts'
import type { PropertyValue } from '../../../document/records/value-types.ts'
import { TELLING_EFFECTS, tellingValue } from '../../../render/testing/telling-settings.ts'
import type { Random } from './random.ts'
import { actions, activeComp, openTestComp } from './test-store.ts'

// Scenes as somebody might make them who tries everything, built by the editor's own actions.

export const SCENE_SIZE = { width: 128, height: 72 }

const SHAPES: readonly ShapeKind[] = ['rectangle', 'ellipse', 'star', 'polygon']
const MODES: readonly BlendMode[] = ['multiply', 'screen', 'overlay', 'difference', 'luminosity']

const color = (random: Random) => ({
  r: random.between(0, 1),
  g: random.between(0, 1),
  b: random.between(0, 1),
  a: random.chance(0.8) ? 1 : 0.5,
})

/** Of another value than the standard one, mostly near to it. */
function wildValue(random: Random, definition: EffectDefinition, param: EffectParamDefinition): PropertyValue {
  const standard = tellingValue(definition, param)
  if (param.type === 'color') return color(random)
  if (param.type === 'vec2') return vec2(random.between(-60, 60), random.between(-40, 40))
  if (param.type === 'checkbox') return random.upTo(2)
  // Without values of its own, an enum takes the index of an option: three options give 0, 1 or 2.
  if (param.type === 'enum')
    return param.optionValues ? random.pick(param.optionValues) : random.upTo(param.options!.length)
  // Settings of other types keep the telling value, as nothing here knows how to vary them.
  if (param.type !== 'number' || typeof standard !== 'number') return standard
  const end = random.chance(0.5) ? (param.max ?? 100) : (param.min ?? -100)
  // The cube keeps half of the draws within an eighth of the way to the end: from 10 towards 110,
  // a draw of 0.5 gives 10 + 100 * 0.125 = 22.5. The end is rarely neared, but each value stays
  // between the two.
  const value = standard + (end - standard) * random.between(0, 1) ** 3
  return param.integer ? Math.round(value) : value
}

function addEffect(random: Random, layerId: string, definition: EffectDefinition, isWild: boolean): void {
  const others = activeComp().layers.filter(({ id }) => id !== layerId)
  const values = definition.params.map((param) => {
    // Draws from the other layers, so that an effect does not take its own. buildBorderScene has a
    // second layer ready before it comes here.
    if (param.type === 'layer') return [param.id, staticProperty(others[0] ? random.pick(others).id : '')]
    const value = isWild && random.chance(0.4) ? wildValue(random, definition, param) : tellingValue(definition, param)
    return [param.id, staticProperty(value)]
  })
  actions.addEffect(layerId, definition.id, Object.fromEntries(values))
}

/**
 * 'adjustment' has to stay last, since buildBorderScene cuts it off with slice(0, -1). Shape and
 * media stand twice, so each comes in two of seven draws.
 */
const KINDS = ['shape', 'shape', 'text', 'solid', 'media', 'media', 'adjustment'] as const

function addLayer(random: Random, assets: readonly Asset[], kind = random.pick(KINDS)): string {
  const asset = random.pick(assets)
  if (kind === 'media') return actions.addLayer(asset.type, { assetId: asset.id })
  // The size repeats SCENE_SIZE in numbers, as does the end of the title's path in
  // addTitleOverAdjustment; a change there has to be made in both.
  if (kind === 'adjustment') return actions.addLayer('shape', { adjustment: true, shapeSize: vec2(128, 72) })
  if (kind !== 'shape') return actions.addLayer(kind, { defaultFill: color(random) })
  const size = vec2(random.between(5, 120), random.between(5, 80))
  return actions.addLayer('shape', { shapeKind: random.pick(SHAPES), shapeSize: size, defaultFill: color(random) })
}

function place(random: Random, layerId: string): void {
  const set = (path: string, value: PropertyValue) => actions.setPropertyValue(layerId, path, value, 0)
  // Reaches 30 to 42 pixels beyond the frame of 128 x 72, so some layers are cut by its border.
  const at = () => vec2(random.between(-40, 170), random.between(-30, 100))
  set('transform.position', at())
  if (random.chance(0.5)) set('transform.rotation', random.between(-180, 180))
  if (random.chance(0.5)) set('transform.scale', vec2(random.between(20, 160), random.between(20, 160)))
  if (random.chance(0.2)) set('transform.opacity', random.between(0, 100))
  if (random.chance(0.3)) {
    // The key at 0 s comes first, so that the position is already animated when the value for 2 s
    // is set.
    actions.addOrUpdateKeyframe(layerId, 'transform.position', 0)
    actions.setPropertyValue(layerId, 'transform.position', at(), 2)
  }
  if (random.chance(0.2)) actions.setLayerBlendMode(layerId, random.pick(MODES))
  if (random.chance(0.2)) {
    actions.setLayersThreeD([layerId], true)
    // Stops short of 90 degrees, where a flat layer turns its edge to the view.
    set('transform.yRotation', random.between(-85, 85))
  }
}

function openScene(assets: readonly Asset[]): void {
  openTestComp([], { ...SCENE_SIZE, duration: 4, bgColor: { r: 0, g: 0, b: 0, a: 0 } })
  for (const asset of assets) actions.addAsset(asset)
}

/**
 * Effects of these categories go on the one kind of layer named here, others on any kind but an
 * adjustment.
 */
const KINDS_FOR: Readonly<Record<string, (typeof KINDS)[number]>> = { Text: 'text', Paths: 'shape' }

/** Opens a composition with a layer at its border, or beyond, that has the effect with wild values. */
export function buildBorderScene(random: Random, assets: readonly Asset[], definition: EffectDefinition): void {
  openScene(assets)
  const other = addLayer(random, assets, 'shape')
  const id = addLayer(random, assets, KINDS_FOR[definition.category] ?? random.pick(KINDS.slice(0, -1)))
  place(random, id)
  const { width, height } = SCENE_SIZE
  // Negative numbers lie inside the frame: on the right, -10 gives x = 118 and 10 gives 138. In a
  // fifth of the scenes the upper limit is 100, which can put a layer far outside.
  const beyond = random.between(-15, random.chance(0.2) ? 100 : 15)
  const [x, y] = [random.between(0, width), random.between(0, height)]
  const places = [vec2(-beyond, y), vec2(width + beyond, y), vec2(x, -beyond), vec2(x, height + beyond)]
  // Has to follow place, which sets a position of its own at 0 s.
  actions.setPropertyValue(id, 'transform.position', random.pick(places), 0)
  addEffect(random, id, definition, true)
  if (random.chance(0.3)) actions.setLayersMatte([other], id)
}

function addMovingCamera(random: Random): void {
  const id = actions.addLayer('camera')
  const { value } = activeComp().layers.find((layer) => layer.id === id)!.transform.position
  const [x, y] = [value.x + random.between(-30, 30), value.y + random.between(-20, 20)]
  actions.addOrUpdateKeyframe(id, 'transform.position', 0)
  // The spread keeps the camera's z, so it slides sideways without coming nearer.
  actions.setPropertyValue(id, 'transform.position', { ...value, x, y }, 2)
}

/** Mostly, all that lies below the title stands still. */
function addTitleOverAdjustment(random: Random, assets: readonly Asset[]): void {
  const adjustment = addLayer(random, assets, 'adjustment')
  addEffect(random, adjustment, random.pick(TELLING_EFFECTS), random.chance(0.5))
  const title = addLayer(random, assets, 'text')
  // Index 0 is the front. There the adjustment acts on what lies below it and leaves the moving
  // title alone.
  actions.reorderLayer(title, 0)
  actions.addOrUpdateKeyframe(title, 'transform.position', 0)
  actions.setPropertyValue(title, 'transform.position', vec2(random.between(0, 128), random.between(0, 72)), 2)
}

/** Opens a composition with a scene in it. */
export function buildRandomScene(random: Random, assets: readonly Asset[]): void {
  openScene(assets)
  if (random.chance(0.3)) {
    actions.updateComp(({ motionBlur }) => {
      motionBlur.enabled = true
      // Layers that only slide are drawn in another way from twelve samples on.
      motionBlur.samples = random.chance(0.3) ? 12 : 3
    })
  }
  const count = 2 + random.upTo(3)
  for (let i = 0; i < count; i++) {
    const id = addLayer(random, assets)
    actions.updateLayer(id, (layer) => {
      layer.motionBlur = random.chance(0.4)
      // Each layer spans the 4 s that openScene gives the composition, so none is missing at some
      // of the times.
      layer.inPoint = 0
      layer.outPoint = 4
    })
    // Some stay as they come, filling the frame.
    if (random.chance(0.35)) continue
    // Layers that get here have up to two effects; those skipped above have neither a place nor an
    // effect of their own.
    place(random, id)
    for (let more = random.upTo(3); more > 0; more--)
      addEffect(random, id, random.pick(TELLING_EFFECTS), random.chance(0.5))
  }
  const ids = activeComp().layers.map(({ id }) => id)
  // Both draws can fall on the same layer, here and for the parent, so the actions are also asked
  // to tie a layer to itself.
  if (random.chance(0.3)) actions.setLayersMatte([random.pick(ids)], random.pick(ids))
  if (random.chance(0.3)) actions.setLayerParent(random.pick(ids), random.pick(ids))
  if (random.chance(0.3)) actions.addPuppetPin(random.pick(ids), vec2(-10, 0), 0, vec2(10, random.between(-30, 30)))
  if (random.chance(0.3)) {
    // The draw can come out empty, so the group is looked up and checked before it is used.
    actions.precompose(random.some(ids).slice(0, 3))
    const group = activeComp().layers.find(({ type }) => type === 'precomp')
    if (group) place(random, group.id)
    if (group && random.chance(0.5)) actions.updateLayer(group.id, (layer) => void (layer.continuousRaster = true))
    if (group && random.chance(0.3)) actions.duplicateLayers([group.id])
  }
  // Comes after all that can switch a layer to 3D, the placing of the group included. Layers
  // inside the group do not count, as only the active composition is asked.
  if (activeComp().layers.some(({ threeD }) => threeD)) addMovingCamera(random)
  if (random.chance(0.4)) addTitleOverAdjustment(random, assets)
}
