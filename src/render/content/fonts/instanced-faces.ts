import type { FontAxes } from '../../../document/records/layer-types.ts'
import {
  axesKey,
  axisDistance,
  fontVariationSettingsValue,
  quantizeAxisValues,
  resolveAxisValues,
} from './axis-values.ts'
import { cachedFontBytes, fontBytesProbed, loadFontFamilyBytes } from './font-bytes.ts'
import { hasFontFaces, loadFontFace, removeFontFace } from './font-platform.ts'
import {
  bumpFamilyRevision,
  familyAxes,
  familyRecord,
  isContinuousFamily,
  setFamilyContinuity,
} from './font-registry.ts'

const MAX_INSTANCES = 256
/** Instances among this many last uses stay, whatever the limits say. */
const PROTECTED_USES = 128
const MAX_LOADS = 8
const MAX_WHOLE_FAMILIES = 24
/** Every face holds the whole font. Beyond this, faces go that nothing has drawn with for a second. */
const MAX_INSTANCE_BYTES = 256 * 1024 * 1024
const IDLE_MS = 1000

const WHOLE_RANGE = { weight: '1 1000', stretch: '1% 1000%', style: 'normal' } as const

/** One family at fixed axis values, as a face of its own: canvases can't set the axes of a font. */
interface FontInstance {
  key: string
  family: string
  values: FontAxes
  settings: string
  alias?: string
  face?: FontFace
  bytes: number
  state: 'pending' | 'ready' | 'failed'
  /** Of the family's files, when the instance was made or last settled. */
  revision: number
  /** What is drawn until it is ready, as found among so many faces. */
  standIn?: { face: FontInstance | undefined; readyCount: number }
  used: number
  usedAtMs: number
}

interface ResolvedFace {
  /** The name to draw with. */
  family: string
  /** It draws exactly the values asked for. */
  exact: boolean
  /** The right face is still loading. */
  isPending: boolean
}

const instances = new Map<string, FontInstance>()
const keysByFamily = new Map<string, Set<string>>()
const queue = new Set<string>()
const wholeFamilies = new Set<string>()
let loadsInFlight = 0
let useCounter = 0
let aliasSerial = 0
let readyCount = 0
let pendingAnswers = 0
/** Instances used after this are part of the text that is being drawn. */
let drawingSince = Infinity

/** The face for a family at the given values; while it loads, the nearest one that is ready. */
export function resolveInstancedFace(family: string, values?: FontAxes): ResolvedFace {
  const plain = { family, exact: false, isPending: false }
  if (!values || !hasFontFaces() || (fontBytesProbed(family) && !isContinuousFamily(family))) return plain
  const quantized = quantizeAxisValues(family, values)
  const settings = fontVariationSettingsValue(quantized)
  if (!settings) return plain
  const instance = requestInstance(family, quantized, settings)
  if (instance.state === 'ready') return { family: instance.alias!, exact: true, isPending: false }
  const isPending = instance.state === 'pending'
  if (isPending) pendingAnswers++
  const nearest = standInFor(instance)
  if (!nearest) return { ...plain, isPending }
  markUsed(nearest)
  return { family: nearest.alias!, exact: false, isPending }
}

export function instancedFaceFamily(family: string, values?: FontAxes): string {
  return resolveInstancedFace(family, values).family
}

/**
 * Grows whenever a stand-in is answered for a face that is still loading. What was drawn meanwhile has to be drawn
 * again.
 */
export function pendingFaceAnswers(): number {
  return pendingAnswers
}

/**
 * Keeps all faces that one drawing needs, even if there are more than the limit: otherwise a text with hundreds of
 * different letters would never be finished.
 */
export function keepFacesDuring<Result>(draw: () => Result): Result {
  const before = drawingSince
  drawingSince = Math.min(before, useCounter)
  try {
    return draw()
  } finally {
    drawingSince = before
  }
}

function markUsed(instance: FontInstance) {
  instance.used = ++useCounter
  instance.usedAtMs = performance.now()
}

function requestInstance(family: string, values: FontAxes, settings: string): FontInstance {
  const key = JSON.stringify([family, axesKey(values)])
  const revision = familyRecord(family).sourceRevision
  let instance = currentInstance(key)
  if (instance) {
    markUsed(instance)
    if (instance.state !== 'failed' || instance.revision >= revision) return instance
    instance.state = 'pending'
  } else {
    instance = { key, family, values, settings, bytes: 0, state: 'pending', revision, used: 0, usedAtMs: 0 }
    markUsed(instance)
    instances.set(key, instance)
    let keys = keysByFamily.get(family)
    if (!keys) keysByFamily.set(family, (keys = new Set()))
    keys.add(key)
    trimInstances()
  }
  queue.add(key)
  pumpQueue()
  return instance
}

/** A face that was made of another file than the family has now is dropped. */
function currentInstance(key: string): FontInstance | undefined {
  const instance = instances.get(key)
  const file = instance?.state === 'ready' && cachedFontBytes(instance.family)
  if (!file || file.byteLength === instance.bytes) return instance
  removeInstance(instance)
  return undefined
}

function standInFor(instance: FontInstance): FontInstance | undefined {
  const { standIn, family, values } = instance
  if (standIn?.readyCount === readyCount && standIn.face && instances.has(standIn.face.key)) return standIn.face
  const face = nearestReady(family, values)
  instance.standIn = { face, readyCount }
  return face
}

function nearestReady(family: string, values: FontAxes): FontInstance | undefined {
  let nearest: FontInstance | undefined
  let least = Infinity
  for (const key of keysByFamily.get(family) ?? []) {
    const instance = instances.get(key)!
    if (instance.state !== 'ready') continue
    const distance = axisDistance(family, values, instance.values)
    if (distance < least) [nearest, least] = [instance, distance]
  }
  return nearest
}

function trimInstances() {
  let bytes = 0
  for (const instance of instances.values()) bytes += instance.bytes
  if (instances.size <= MAX_INSTANCES && bytes <= MAX_INSTANCE_BYTES) return
  const idleSince = performance.now() - IDLE_MS
  for (const instance of [...instances.values()].sort((a, b) => a.used - b.used)) {
    const isTooMany = instances.size > MAX_INSTANCES
    const isTooLarge = bytes > MAX_INSTANCE_BYTES && instance.usedAtMs < idleSince
    if (instance.used > Math.min(useCounter - PROTECTED_USES, drawingSince) || (!isTooMany && !isTooLarge)) return
    removeInstance(instance)
    bytes -= instance.bytes
  }
}

function removeInstance({ key, family, face }: FontInstance) {
  instances.delete(key)
  queue.delete(key)
  const keys = keysByFamily.get(family)
  keys?.delete(key)
  if (!keys?.size) keysByFamily.delete(family)
  if (face) removeFontFace(face)
}

/** What was asked for last is most likely still on screen, and loads first. */
function pumpQueue() {
  while (loadsInFlight < MAX_LOADS && queue.size) {
    let next: FontInstance | undefined
    for (const key of queue) {
      const instance = instances.get(key)!
      if (!next || instance.used > next.used) next = instance
    }
    queue.delete(next!.key)
    loadsInFlight++
    void loadFontInstance(next!).finally(() => {
      loadsInFlight--
      pumpQueue()
    })
  }
}

async function loadFontInstance(instance: FontInstance): Promise<void> {
  const { key, family, settings } = instance
  const isCurrent = () => instances.get(key) === instance
  const bytes = cachedFontBytes(family) ?? (await loadFontFamilyBytes(family))
  if (!isCurrent()) return
  if (!bytes && fontBytesProbed(family)) setFamilyContinuity(family, false)
  if (!bytes || !isContinuousFamily(family)) return fail(instance)
  const alias = `quorvel-vf-${hashText(key).toString(36)}-${++aliasSerial}`
  try {
    const face = await loadFontFace(alias, bytes, { ...WHOLE_RANGE, variationSettings: settings })
    if (!isCurrent()) return removeFontFace(face)
    Object.assign(instance, { state: 'ready', alias, face, bytes: bytes.byteLength })
    readyCount++
    bumpFamilyRevision(family, 'face')
  } catch {
    fail(instance)
  }
}

function fail(instance: FontInstance) {
  instance.state = 'failed'
  instance.revision = familyRecord(instance.family).sourceRevision
  // Texts that wait for this face have to learn that they needn't.
  bumpFamilyRevision(instance.family, 'face')
}

/** FNV-1a, 32 bits. */
function hashText(text: string): number {
  let hash = 0x811c9dc5
  for (let i = 0; i < text.length; i++) hash = Math.imul(hash ^ text.charCodeAt(i), 0x1000193)
  return hash >>> 0
}

/** Loads the face that texts of a variable family most likely need first. */
export function ensureDefaultFontInstance(family: string, values?: FontAxes): void {
  if (!hasFontFaces() || !isContinuousFamily(family)) return
  resolveInstancedFace(family, values ?? defaultAxisValues(family))
}

function defaultAxisValues(family: string): FontAxes | undefined {
  const axes = familyAxes(family) ?? []
  const weight = axes.find(({ tag }) => tag === 'wght')
  if (weight) return resolveAxisValues(family, undefined, weight.default)
  return axes.length ? Object.fromEntries(axes.map((axis) => [axis.tag, axis.default])) : undefined
}

/** Makes a variable family usable under its own name, in all weights and widths, for lists of fonts. */
export async function loadVariableFontFamily(family: string): Promise<void> {
  if (!family || !hasFontFaces() || wholeFamilies.has(family) || wholeFamilies.size >= MAX_WHOLE_FAMILIES) return
  if (!isContinuousFamily(family)) return
  wholeFamilies.add(family)
  try {
    const bytes = cachedFontBytes(family) ?? (await loadFontFamilyBytes(family))
    if (!bytes) return void wholeFamilies.delete(family)
    await loadFontFace(family, bytes, WHOLE_RANGE)
    bumpFamilyRevision(family)
  } catch {
    wholeFamilies.delete(family)
  }
}

export function variableFontLoadStats() {
  const count = (state: FontInstance['state']) => [...instances.values()].filter((one) => one.state === state).length
  return {
    total: instances.size,
    ready: count('ready'),
    pending: count('pending'),
    failed: count('failed'),
    queued: queue.size,
    inFlight: loadsInFlight,
  }
}
