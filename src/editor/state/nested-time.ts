import { makeEvaluationContext } from '../../document/evaluation/evaluation-context.ts'
import { precompSourceTime, remappedSourceTime, timeRemapPropertyOf } from '../../document/evaluation/time-remap.ts'
import type { Composition } from '../../document/records/document-types.ts'
import type { Layer } from '../../document/records/layer-types.ts'
import { clampToFrames } from './comp-times.ts'
import { clampToCompDuration, snapToCompFrame } from './time-functions.ts'

function shows(outer: Composition, innerId: string) {
  return ({ props }: Layer) => props.type === 'precomp' && props.precomp.compId === innerId && outer.id !== innerId
}

/** The shortest way from a composition outwards to one that shows it. */
function nestingPath(compositions: readonly Composition[], innerId: string, outerId: string): Composition[] | null {
  const start = compositions.find(({ id }) => id === innerId)
  const paths = start ? [[start]] : []
  const visited = new Set([innerId])
  for (const path of paths) {
    const last = path.at(-1)!
    if (last.id === outerId) return path
    for (const comp of compositions) {
      if (visited.has(comp.id) || !comp.layers.some(shows(comp, last.id))) continue
      visited.add(comp.id)
      paths.push([...path, comp])
    }
  }
  return null
}

/** The outer time within the layer's span at which a remapped layer shows the inner time best. */
function searchRemappedTime(outer: Composition, layer: Layer, inner: number, from: number, to: number): number | null {
  const step = 1 / (outer.fps > 0 ? outer.fps : 30)
  const count = Math.min(100_000, Math.max(1, Math.ceil((to - from) / step)))
  const context = makeEvaluationContext(outer)
  let best: number | null = null
  let smallest = Infinity
  for (let k = 0; k <= count; k++) {
    const time = k === count ? to : from + k * step
    const source = remappedSourceTime(layer, time, context)
    if (source === null || !Number.isFinite(source)) return null
    const distance = Math.abs(source - inner)
    if (distance >= smallest) continue
    smallest = distance
    best = time
  }
  return best
}

const plays = ({ inPoint, outPoint }: Layer, time: number) => time >= inPoint && time < outPoint

/** The layer that shows a composition, rather one that plays at the time. */
function linkAt(outer: Composition, innerId: string, time = NaN): Layer | undefined {
  const isLink = shows(outer, innerId)
  return outer.layers.findLast((layer) => isLink(layer) && plays(layer, time)) ?? outer.layers.findLast(isLink)
}

const isSameFrame = ({ fps }: Composition, a: number, b: number) => Math.abs(a - b) <= 0.5 / fps

/**
 * Where a scene is used or repeated several times, the moment near the one at which it was left for the inner
 * composition. Null when the layer doesn't show the inner time there, at its usual pace.
 */
function nearFormerTime(outer: Composition, layer: Layer, inner: Composition, time: number, former: number) {
  const context = makeEvaluationContext(outer)
  const near = former + time - precompSourceTime(layer, inner, former, context)
  return plays(layer, near) && isSameFrame(inner, precompSourceTime(layer, inner, near, context), time) ? near : null
}

function mapOutwards(outer: Composition, innerComp: Composition, time: number, former?: number): number | null {
  const layer = linkAt(outer, innerComp.id, former)
  if (layer?.props.type !== 'precomp') return null
  if (former !== undefined && plays(layer, former)) {
    const near = nearFormerTime(outer, layer, innerComp, time, former)
    if (near !== null) return snapToCompFrame(outer, near)
  }
  const inner = Number.isFinite(time) ? Math.max(0, time) : 0
  let from = clampToCompDuration(outer, layer.inPoint)
  let to = clampToCompDuration(outer, layer.outPoint)
  if (to <= from) [from, to] = [0, outer.duration]
  const mapped = timeRemapPropertyOf(layer)
    ? searchRemappedTime(outer, layer, inner, from, to)
    : inner + layer.inPoint - layer.props.precomp.timeOffset
  if (mapped === null || !Number.isFinite(mapped)) return null
  return snapToCompFrame(outer, Math.min(to, Math.max(from, mapped)))
}

function mapInwards(outer: Composition, inner: Composition, time: number): number | null {
  const layer = linkAt(outer, inner.id, time)
  return layer ? precompSourceTime(layer, inner, time, makeEvaluationContext(outer)) : null
}

/**
 * The same moment in another composition; null when neither shows the other. `formerTimes` are those at which
 * compositions were left, by their ids.
 */
export function mapTimeBetweenComps(
  compositions: readonly Composition[],
  fromId: string,
  toId: string,
  time: number,
  formerTimes: Readonly<Record<string, number>> = {},
): number | null {
  if (fromId === toId) return null
  const outwards = nestingPath(compositions, fromId, toId)
  const path = outwards ?? nestingPath(compositions, toId, fromId)?.reverse()
  if (!path) return null
  const former = formerTimes[toId]
  if (outwards && former !== undefined) {
    const [inner] = path as [Composition]
    const seen = mapTimeBetweenComps(compositions, toId, fromId, former)
    // Who only looked into a scene comes back to where they were, also when it isn't seen there.
    if (seen !== null && isSameFrame(inner, clampToFrames(inner, snapToCompFrame(inner, seen)), time)) return former
  }
  let mapped: number | null = time
  for (let step = 1; step < path.length && mapped !== null; step++) {
    const [previous, next] = [path[step - 1]!, path[step]!]
    mapped = outwards ? mapOutwards(next, previous, mapped, formerTimes[next.id]) : mapInwards(previous, next, mapped)
  }
  return mapped
}
