/*
 * Gives names in a formula their meaning at the site where it runs. resolveFormulaGlobal looks in
 * GLOBALS first, whose entries compute a value or a function from the site, and then in the
 * built-ins, which don't depend on it. Layer names differ in what happens without a suitable
 * layer: some throw, others count as undefined names.
 */
import type { Layer } from '../document/records/layer-types.ts'
import { isLayer3D } from '../document/records/three-d-switch.ts'
import { FORMULA_BUILTINS } from './built-ins.ts'
import { compObject } from './comp-object.ts'
import { UNDEFINED_GLOBAL } from './expression-evaluator.ts'
import type { FormulaSite } from './formula-site.ts'
import { type FormulaFunction, type FormulaValue, makeHostFunction, toFormulaNumber } from './formula-values.ts'
import { FormulaError } from './formula-vocabulary.ts'
import { layerMember, layerObject } from './layer-objects.ts'
import { noiseAt, randomValue, seedRandom } from './noise-and-random.ts'
import { incomingValue, ownPropertyMember, ownPropertyObject } from './property-objects.ts'

/**
 * The marker means that there is no such name, which differs from a name whose value is undefined.
 */
type Global = (site: FormulaSite, name: string) => FormulaValue | typeof UNDEFINED_GLOBAL

function ownLayer({ layer }: FormulaSite): Layer {
  if (!layer) throw new FormulaError('thisLayer is unavailable here')
  return layer
}

const ofLayer: Global = (site, name) => layerMember(site, ownLayer(site), name)
/**
 * Without a layer the name is simply unknown here, whereas ofLayer throws an error that says
 * thisLayer is unavailable.
 */
const ofLayerIfAny: Global = (site, name) => (site.layer ? layerMember(site, site.layer, name) : UNDEFINED_GLOBAL)
const ofLayerIf3D: Global = (site, name) =>
  site.layer && isLayer3D(site.layer) ? layerMember(site, site.layer, name) : UNDEFINED_GLOBAL

function timeToFrames({ t, fps }: FormulaSite, time: FormulaValue): number {
  // Left out, the time is that of the site.
  const seconds = time === undefined ? t : toFormulaNumber(time, 'time')
  // The small addition makes up for rounding: 0.29 * 100 comes out just below 29 and would
  // otherwise be floored to 28.
  return Math.floor(seconds * fps + 1e-6)
}

/**
 * Works by a side effect: it leaves the rate on the site. A repeated run doesn't set it again, and
 * a rate of zero or less is ignored, but the given rate is returned either way.
 */
function posterizeTime(site: FormulaSite, frameRate: FormulaValue): number {
  const rate = toFormulaNumber(frameRate, 'frame rate')
  if (!site.isRepeat && rate > 1e-9) site.posterizeRate = rate
  return rate
}

/**
 * Ties a function to the site on which its name is looked up, so the formula passes only its own
 * arguments.
 */
const withSite =
  (call: (site: FormulaSite, args: readonly FormulaValue[]) => FormulaValue) =>
  (site: FormulaSite): FormulaFunction =>
    makeHostFunction((args) => call(site, args))

/**
 * One resolver can serve many names because it is also handed the name that was looked up.
 */
const sameForAll = (names: readonly string[], global: Global) => names.map((name) => [name, global] as const)

const GLOBALS: ReadonlyMap<string, Global> = new Map<string, Global>([
  ['time', ({ t }) => t],
  ['value', incomingValue],
  ['thisComp', compObject],
  ['thisLayer', (site) => layerObject(site, ownLayer(site))],
  ['thisProperty', ownPropertyObject],
  ...sameForAll(
    [
      ...['toComp', 'fromComp', 'toCompFromParent', 'fromCompToParent', 'index', 'inPoint', 'outPoint'],
      ...['transform', 'effect', 'position', 'scale', 'rotation', 'opacity', 'anchorPoint'],
    ],
    ofLayer,
  ),
  ...sameForAll(['toWorld', 'fromWorld', 'fromCompToSurface'], ofLayerIfAny),
  ...sameForAll(['orientation', 'xRotation', 'yRotation', 'zRotation'], ofLayerIf3D),
  ...sameForAll(['wiggle', 'loopOut', 'loopIn', 'valueAtTime', 'velocity', 'numKeys', 'key'], ownPropertyMember),
  ['random', withSite(randomValue)],
  ['seedRandom', withSite(seedRandom)],
  ['noise', withSite((_, [place]) => noiseAt(place))],
  ['timeToFrames', withSite((site, [time]) => timeToFrames(site, time))],
  ['framesToTime', withSite(({ fps }, [frames]) => toFormulaNumber(frames, 'frames') / fps)],
  ['posterizeTime', withSite((site, [rate]) => posterizeTime(site, rate))],
])

/** What a name means that the formula hasn't declared itself. */
export function resolveFormulaGlobal(site: FormulaSite, name: string): FormulaValue | typeof UNDEFINED_GLOBAL {
  // Comes first, so a name in both maps means the one that depends on the site.
  const global = GLOBALS.get(name)
  if (global) return global(site, name)
  // Asks has, so that a built-in whose value is undefined would still count as known.
  return FORMULA_BUILTINS.has(name) ? FORMULA_BUILTINS.get(name) : UNDEFINED_GLOBAL
}
