/*
 * Makes a random composition from a seed: eight layers first, then 24 steps that each change a
 * randomly picked layer or tie it to others. Steps ask the store for the active composition anew,
 * because earlier ones may have grouped or altered its layers. The draws come from one Random, so
 * their number and order decide the document: one more draw anywhere changes what follows for the
 * same seed. That Random is returned, and a test can go on drawing from it.
 */
import { defaultEffectParams } from '../../../document/effects/effect-definitions.ts'
import { EffectRegistry } from '../../../document/effects/effect-registry.ts'
import { propertyRange } from '../../../document/effects/property-ranges.ts'
import { canLinkProperty, offeredModifierKinds } from '../../../document/evaluation/modifier-offers.ts'
import type { Layer, LayerType } from '../../../document/records/layer-types.ts'
import { videoTrackers } from '../../../document/records/property-paths.ts'
import type { ModifierKind } from '../../../document/records/property-types.ts'
import { isColor, isVec2, isVec3 } from '../../../document/records/value-predicates.ts'
import type { PropertyValue } from '../../../document/records/value-types.ts'
import type { ModifierPatch } from '../actions/modifiers.ts'
import { animatedPropertiesOf } from '../properties/animated-properties.ts'
import { getPropertyAtPath } from '../properties/property-access.ts'
import { modify, pinToTrackers, trackFilm } from './picture-trial.ts'
import { createRandom, type Random } from './random.ts'
import { actions, activeComp, layerNamed, openTestComp } from './test-store.ts'

// Documents with something of everything, built by the actions of the store as components call them.

const DURATION = 6
const LAYER_COUNT = 8

/**
 * The last is about 29.97, a rate at which a whole second falls between two frames.
 */
const FRAME_RATES = [24, 25, 30, 30_000 / 1001]
/**
 * Shape stands here twice and so comes in two of ten draws.
 */
const TYPES: readonly LayerType[] = [
  ...(['shape', 'shape', 'text', 'solid', 'video', 'audio', 'image', 'connector', 'convexHull', 'camera'] as const),
]
const EFFECTS = ['gaussian-blur', 'wave-distort', 'linear-wipe', 'pseudo-effect', 'fill']
/** By the kind of value that effects take from them. */
const LAYER_EFFECTS: Readonly<Record<string, string>> = {
  'text-path': 'pathLayer',
  'path-array': 'pathLayer',
  'displacement-map': 'mapLayer',
  'audio-spectrum': 'audioLayer',
}

/** On a frame. */
function frameTime(random: Random, before: number): number {
  // The limit itself is not drawn: before 2 s at 25 fps there are frames 0 to 49, so 1.96 s is the
  // latest.
  const { fps } = activeComp()
  return random.upTo(Math.floor(before * fps)) / fps
}

const seenLayers = () => activeComp().layers.filter(({ type }) => type !== 'audio' && type !== 'camera')

function addLayer(random: Random): void {
  const type = random.pick(TYPES)
  const isTimed = type === 'video' || type === 'audio'
  // The ids of the assets are the names of their types, as openRandomDocument adds them. For other
  // types this is false, and spreading false below adds no fields.
  const asset = isTimed ? { assetId: type, assetDuration: 20 } : type === 'image' && { assetId: type }
  const shape = type === 'shape' && {
    shapeKind: random.pick(['rectangle', 'ellipse', 'star'] as const),
    nullLayer: random.chance(0.2),
  }
  const id = actions.addLayer(type, {
    targetIds: random.some(seenLayers()).map((layer) => layer.id),
    ...asset,
    ...shape,
  })
  if (type === 'text') actions.setPropertyValue(id, 'props.text.content', 'Some text', 0)
  if (type === 'camera') return
  if (random.chance(0.4)) actions.trimLayersToTime([id], 'in', frameTime(random, 2))
  // A start is trimmed to less than 2 s and an end to 3 s or later, so the two trims leave more
  // than a second between them.
  if (random.chance(0.2)) actions.trimLayersToTime([id], 'out', 3 + frameTime(random, 2))
  if (random.chance(0.15)) actions.setLayersThreeD([id], true)
}

function valueNear(random: Random, value: PropertyValue, layer: Layer, path: string): PropertyValue {
  const { min = -1000, max = 1000 } = propertyRange(layer, path)
  // Moves by whole numbers from -step to step - 1, then clamps: in a range of 0 to 100, 100 plus
  // 25 stays 100.
  const near = (number: number, step = 40) => Math.min(max, Math.max(min, number + random.upTo(2 * step) - step))
  if (typeof value === 'number') return near(value)
  if (path === 'props.text.content') return `Text ${random.upTo(1000)}`
  if (isColor(value)) return { ...value, r: random.upTo(10) / 10, g: random.upTo(10) / 10 }
  if (isVec3(value)) return { x: near(value.x), y: near(value.y), z: near(value.z) }
  // A value of another kind comes back unchanged, so its keys all hold the same.
  return isVec2(value) ? { x: near(value.x), y: near(value.y) } : value
}

/** Properties that users animate; the settings of modifiers among them. What follows a sound hears its volume's keys. */
function propertiesOf(layer: Layer) {
  const isHidden = (path: string) =>
    path.includes('meshData') || /\.(?:mode|engine|blurQuality|seed|volume)$/.test(path)
  return [...animatedPropertiesOf(layer)].filter(({ path }) => !isHidden(path))
}

function animate(random: Random, layer: Layer): void {
  const { path, property } = random.pick(propertiesOf(layer))
  const value = () => valueNear(random, property.value, layer, path)
  if (random.chance(0.3)) actions.setPropertyValue(layer.id, path, value(), 0)
  // One key falls in each of the seconds that begin at 0, 1 and 3, so their times rise. Every
  // value is drawn around the one that the property had when the step began, not around the key
  // before it.
  for (const start of [0, 1, 3]) actions.addOrUpdateKeyframe(layer.id, path, start + frameTime(random, 1), value())
}

/** Itself too. What layers take from these never runs in a circle, in which they would see less of each other. */
function layersBelow({ id }: Layer): Layer[] {
  // The list runs from front to back: of A, B and C, B gets B and C. The layer has to be in the
  // active composition, as an index of -1 would leave just the last layer.
  const { layers } = activeComp()
  return layers.slice(layers.findIndex((layer) => layer.id === id))
}

/** What the program's own pick writes into a formula. */
function formulaOn(random: Random, layer: Layer): string {
  const other = random.pick(layersBelow(layer))
  const reader = other.id === layer.id ? 'thisLayer' : `thisComp.layer("${other.name}")`
  const hasCamera = activeComp().layers.some(({ type }) => type === 'camera')
  // The formula asks for "Amount", the name that addEffect gives to the control's setting, so the
  // two have to change together.
  const control = other.effects.find(({ effectId }) => effectId === 'pseudo-effect')
  return random.pick([
    'value + time * 7',
    `value + ${reader}.transform.rotation / 3`,
    `value + ${reader}.prop("transform.opacity") / 5`,
    ...(control ? [`value + ${reader}.effect("Pseudo Effect")("Amount")`] : []),
    // A camera sees all others, also those that it follows.
    ...(hasCamera ? [] : [`value + ${reader}.toComp([9, 9])[0] / 90`]),
  ])
}

/**
 * Null from an entry tells addModifier to add nothing, for want of a fitting source. A kind
 * without an entry gives undefined instead, and its modifier is added with the settings it comes
 * with.
 */
const SETTINGS: Partial<Record<ModifierKind, (random: Random, layer: Layer, path: string) => ModifierPatch | null>> = {
  parent(random, layer, path) {
    const { layers } = activeComp()
    const from = random.pick(layersBelow(layer))
    const source = { layerId: from.id, path: random.pick(propertiesOf(from)).path }
    return canLinkProperty(layers, { layerId: layer.id, path }, source) ? { source } : null
  },
  formula: (random, layer) => ({ expression: formulaOn(random, layer) }),
  audio() {
    // A film serves as a sound too, since its asset is added with hasAudio.
    const sound = activeComp().layers.find(({ type }) => type === 'audio' || type === 'video')
    return sound ? { layerId: sound.id } : null
  },
  time: (random) => ({ multiplier: { value: random.upTo(20), keyframes: [] } }),
  loop: (random) => ({ loopType: random.pick(['cycle', 'pingpong', 'offset'] as const) }),
  textvar: (random) => ({ mode: random.pick(['time', 'frames'] as const) }),
}

function addModifier(random: Random, layer: Layer): void {
  const offers = propertiesOf(layer).flatMap(({ path }) =>
    offeredModifierKinds(layer, path).map((kind) => ({ path, kind })),
  )
  // The kind is drawn before the property, so that a kind offered on one property comes as often
  // as one offered on thirty. Drawing straight from the offers would mostly give the widespread
  // kinds.
  const kind = random.pick([...new Set(offers.map((offer) => offer.kind))])
  const { path } = random.pick(offers.filter((offer) => offer.kind === kind))
  const settings = SETTINGS[kind]?.(random, layer, path)
  if (settings !== null) modify(layer.id, path, kind, settings)
  if (kind !== 'textvar') return
  // Read from the store again, because the layer passed in dates from before the modifier. The
  // text then has to contain the variable's name, or the modifier would have nothing to fill in.
  const variable = getPropertyAtPath(layerNamed(layer.id), path)!.modifiers?.at(-1)
  if (variable?.type === 'textvar') actions.setPropertyValue(layer.id, path, `At <${variable.varName}>`, 0)
}

function addEffect(random: Random, layer: Layer): void {
  if (random.chance(0.3)) return void actions.addMaskEffect(layer.id)
  const effectId = random.pick([...EFFECTS, ...Object.keys(LAYER_EFFECTS)])
  const params = defaultEffectParams(EffectRegistry.get(effectId)!)
  const named = LAYER_EFFECTS[effectId]
  const isSound = effectId === 'audio-spectrum'
  // A spectrum draws from the layers with sound, other effects from those without. Where none
  // fits, pick gives undefined in spite of its type, hence the check of `other`. If the layer
  // draws itself, the setting keeps its default.
  const other = random.pick(layersBelow(layer).filter(({ type }) => isSound === (type === 'audio' || type === 'video')))
  if (named && other && other.id !== layer.id) params[named] = { ...params[named]!, value: other.id }
  actions.addEffect(layer.id, effectId, params)
  // Finds the new effect as the one that the layer did not hold before. This needs the layer
  // passed in to stay as it was, and untouched effects to remain the same objects in the store.
  const added = layerNamed(layer.id).effects.find((effect) => !layer.effects.includes(effect))
  if (added?.effectId !== 'pseudo-effect') return
  actions.setPseudoParams(layer.id, added.id, [{ id: 'p1', name: 'Amount', type: 'number', defaultNumber: 20 }])
}

/**
 * Lets a layer follow the trackers of a film below it. Links to tracked points are left out: they place the film by its
 * keyframes alone, also by those that other edits make of modifiers.
 */
function followTrackers(random: Random, layer: Layer): void {
  const film = layersBelow(layer).find(({ id, type }) => type === 'video' && id !== layer.id)
  if (!film) return
  const known = videoTrackers(film).map(({ id }) => id)
  // A film is tracked once; later steps share its trackers. Parenting uses the first two, the
  // corner pin all four.
  const trackers = known.length > 0 ? known : trackFilm(film.id)
  const [trackerId, secondaryTrackerId] = trackers as [string, string]
  if (random.chance(0.3)) actions.setStabilization(film.id, { enabled: true })
  // The list holds functions, and only the picked one is called. Plain calls in the list would
  // carry out all four.
  random.pick([
    () => actions.setLayerParentTracker(layer.id, film.id, trackerId),
    () => {
      const mode = 'position-rotation-scale'
      actions.setLayerParentTracker(layer.id, film.id, { trackerId, mode, secondaryTrackerId })
    },
    () => actions.setLayerParentStabilized(layer.id, film.id),
    () => pinToTrackers(layer.id, film.id, trackers),
  ])()
}

/** Gives each of a text's keys a style of its own. */
function keyText(random: Random, { id, type }: Layer): void {
  if (type !== 'text') return
  for (const time of [0, 2, 4]) {
    const from = time + frameTime(random, 1)
    actions.addOrUpdateKeyframe(id, 'props.text.content', from, `From ${time}`)
    actions.setPropertyValue(id, 'props.text.fontSize', 20 + random.upTo(80), from)
  }
}

function nest(random: Random, layer: Layer): void {
  // Grouping two or three of the eight layers brings the count below eight, which ends the
  // nesting. A group of a single layer leaves the count as it was, so another can follow.
  if (activeComp().layers.length < LAYER_COUNT) return
  const isBelow = layersBelow(layer).slice(0, 1 + random.upTo(3))
  if (isBelow.every(({ type }) => type !== 'camera')) actions.precompose(isBelow.map(({ id }) => id))
}

/**
 * An entry that stands more than once is drawn more often: a modifier in 3 of 13 steps, an effect
 * in 1.
 */
const STEPS: readonly ((random: Random, layer: Layer) => void)[] = [
  animate,
  animate,
  addModifier,
  addModifier,
  addModifier,
  addEffect,
  (random, layer) => actions.setLayerParent(layer.id, random.pick(layersBelow(layer)).id),
  (random, layer) => {
    const mattes = seenLayers().filter(({ isNull }) => !isNull)
    if (mattes.length > 0) actions.setLayersMatte([layer.id], random.pick(mattes).id)
  },
  (_, layer) => actions.toggleTimeRemap([layer.id]),
  followTrackers,
  followTrackers,
  keyText,
  nest,
]

/** For each test one. `VITE_DOCUMENTS=2000 npx vitest run rearranged` tries that many; the first can be set, too. */
export function documentSeeds(usual: number): number[] {
  // Variables of the environment are strings, hence Number below. A count of 3 from 40 on gives
  // the seeds 40, 41 and 42; a count of 1 repeats a single document.
  const { VITE_DOCUMENTS: count = usual, VITE_FIRST_DOCUMENT: first = 1 } = import.meta.env as Record<string, string>
  return Array.from({ length: Number(count) }, (_, index) => Number(first) + index)
}

/** Opens a project with the composition "comp", which the seed decides. */
export function openRandomDocument(seed: number, size = { width: 640, height: 360 }): Random {
  const random = createRandom(seed)
  openTestComp([], { ...size, duration: DURATION, fps: random.pick(FRAME_RATES) })
  // The assets have to be there before the first layer, which refers to them by these ids.
  for (const type of ['audio', 'video', 'image'] as const) {
    actions.addAsset({ id: type, name: type, type, duration: 20, width: 320, height: 180, fps: 25, hasAudio: true })
  }
  while (activeComp().layers.length < LAYER_COUNT) addLayer(random)
  for (let step = 0; step < 3 * LAYER_COUNT; step++) random.pick(STEPS)(random, random.pick(activeComp().layers))
  actions.selectLayers([])
  return random
}
