import { evaluateProperty } from '../evaluation/evaluate-property.ts'
import { makeEvaluationContext } from '../evaluation/evaluation-context.ts'
import { pathHasArea } from '../paths/path-bounds.ts'
import { growRegion } from '../paths/polygon-operations.ts'
import {
  clipRegionByRegion,
  fillRegions,
  type PathFlattener,
  regionContains,
  subtractRegions,
  unionRegions,
} from '../paths/regions.ts'
import type { Composition } from '../records/document-types.ts'
import type { Region } from '../records/geometry-types.ts'
import type { EffectInstance, Layer } from '../records/layer-types.ts'
import { isPathValue } from '../records/value-predicates.ts'
import type { PathValue, PropertyValue, Vec2 } from '../records/value-types.ts'

const MASK_EFFECT_ID = 'mask'
const SUBTRACT = 1
const NONE = 2

/** One mask at one time, as an area. */
interface MaskEntry {
  path: PathValue
  subtract: boolean
  inverted: boolean
  expansion: number
}

interface MaskRegionOptions {
  includeExpansion?: boolean
  /** Masks at opacity 0 count too. */
  countTransparent?: boolean
  flatten?: PathFlattener
}

function readParam(
  comp: Composition,
  layer: Layer,
  effect: EffectInstance,
  id: string,
  time: number,
): PropertyValue | undefined {
  const property = effect.params[id]
  if (!property) return undefined
  const context = makeEvaluationContext(comp, layer, `effects.${effect.id}.${id}`)
  return evaluateProperty(property, time, context)
}

function maskEntry(
  comp: Composition,
  layer: Layer,
  effect: EffectInstance,
  time: number,
  options: MaskRegionOptions,
): MaskEntry | null {
  if (!effect.enabled || effect.effectId !== MASK_EFFECT_ID) return null
  const number = (id: string, fallback: number) => {
    const value = readParam(comp, layer, effect, id, time)
    return typeof value === 'number' ? value : fallback
  }
  const mode = Math.round(number('mode', 0))
  if (mode === NONE || (!options.countTransparent && !(number('opacity', 100) > 0.01))) return null
  const path = readParam(comp, layer, effect, 'path', time)
  if (!isPathValue(path) || !pathHasArea(path)) return null
  return {
    path,
    subtract: mode === SUBTRACT,
    inverted: number('inverted', 0) >= 0.5,
    expansion: options.includeExpansion ? number('expansion', 0) : 0,
  }
}

/**
 * What a layer's masks leave of an area, in the layer's pixels, or null when no mask counts. Masks that add also reach
 * beyond the area.
 */
export function collectMaskRegions(
  comp: Composition,
  layer: Layer,
  time: number,
  area: Region,
  options: MaskRegionOptions | boolean = false,
): { region: Region } | null {
  const settings = typeof options === 'boolean' ? { includeExpansion: options } : options
  const entries = layer.effects.flatMap((effect) => maskEntry(comp, layer, effect, time, settings) ?? [])
  if (entries.length === 0) return null
  let region: Region = entries[0]!.subtract ? area : []
  for (const { path, subtract, inverted, expansion } of entries) {
    const covered = maskShapeRegion(path, expansion, settings.flatten)
    const shape = inverted ? subtractRegions(area, covered) : covered
    region = subtract ? subtractRegions(region, shape) : unionRegions(region, shape)
  }
  return { region }
}

/** The part of an area that a layer's masks let through; all of it without masks. */
export function clipRegionByMasks(comp: Composition, layer: Layer, time: number, area: Region): Region {
  const masks = collectMaskRegions(comp, layer, time, area, { includeExpansion: true, countTransparent: true })
  return masks ? clipRegionByRegion(masks.region, area) : area
}

/** The part of an area that a layer's masks cover; nothing without masks. */
export function layerMaskRegion(comp: Composition, layer: Layer, time: number, area: Region): Region {
  const masks = collectMaskRegions(comp, layer, time, area, true)
  return masks ? clipRegionByRegion(masks.region, area) : []
}

/** Whether a layer's masks leave nothing at a point of it, in the layer's pixels. */
export function isMaskedAway(comp: Composition, layer: Layer, time: number, point: Vec2): boolean {
  const entries = layer.effects.flatMap(
    (effect) => maskEntry(comp, layer, effect, time, { includeExpansion: true }) ?? [],
  )
  let isLeft = entries[0]?.subtract ?? true
  for (const { path, subtract, inverted, expansion } of entries) {
    if (regionContains(maskShapeRegion(path, expansion, undefined), point) !== inverted) isLeft = !subtract
  }
  return !isLeft
}

const MAX_EXPANSIONS = 4
/** In layer pixels. */
const EXPANDED_TOLERANCE = 0.1

/** By the identity of the path, which is replaced and never changed, and then by expansion. */
const shapeRegions = new WeakMap<PathValue, Map<number, Region>>()

function maskShapeRegion(path: PathValue, expansion: number, flatten: PathFlattener | undefined): Region {
  const growth = Number.isFinite(expansion) ? expansion : 0
  if (flatten) return expandedFill(path, growth, flatten)
  let known = shapeRegions.get(path)
  if (!known) shapeRegions.set(path, (known = new Map<number, Region>()))
  let region = known.get(growth)
  if (!region) {
    region = expandedFill(path, growth)
    if (known.size >= MAX_EXPANSIONS) known.clear()
    known.set(growth, region)
  }
  return region
}

function expandedFill(path: PathValue, expansion: number, flatten?: PathFlattener): Region {
  const fill = fillRegions(path, flatten)
  if (!(Math.abs(expansion) > 0.01)) return fill
  try {
    return growRegion(fill, expansion, EXPANDED_TOLERANCE)
  } catch {
    return fill
  }
}

/** The outlines of the masks that count, in the layer's pixels. */
export function activeMaskPaths(comp: Composition, layer: Layer, time: number): PathValue[] {
  return layer.effects.flatMap((effect) => maskEntry(comp, layer, effect, time, { countTransparent: true })?.path ?? [])
}
