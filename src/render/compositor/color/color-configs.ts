import type { ColorSpace, Config, Display, Ocio, Processor } from '../../../../vendor/opencolorio/ocio.mjs'
import { base64ToBytes } from '../../../base/base64.ts'
import type { ColorConfigRef, ColorManagementSettings } from '../../../document/records/document-types.ts'
import { loadOcioModule, OcioFailure } from './ocio-module.ts'

/** The library's processors, one applied after the other. */
export type ColorTransform = readonly Processor[]

export const DEFAULT_OCIO_CONFIG = 'ocio://cg-config-v4.0.0_aces-v2.0_ocio-v2.5'

/** What settings dialogs show of a configuration. */
export interface OcioConfigInfo {
  key: string
  ocioVersion: string
  colorSpaces: readonly ColorSpace[]
  /** Role to colour space. */
  roles: Readonly<Record<string, string>>
  displays: readonly string[]
  views: Readonly<Record<string, readonly string[]>>
  defaultDisplay: string
  defaultViews: Readonly<Record<string, string>>
  looks: readonly string[]
}

export interface LoadedColorConfig {
  ocio: Ocio
  config: Config
  info: OcioConfigInfo
  displays: readonly Display[]
  /** Transforms between colour spaces and to displays, by what they do. */
  transforms: Map<string, ColorTransform>
  /** Names and aliases in lower case, to the colour space's own name. */
  names: ReadonlyMap<string, string>
}

const loadedConfigs = new Map<string, Promise<LoadedColorConfig>>()
const keysOfPackages = new WeakMap<ColorConfigRef, string>()

export function colorManagementConfig(settings: ColorManagementSettings | undefined): ColorConfigRef {
  return settings?.config ?? { kind: 'builtin', name: DEFAULT_OCIO_CONFIG }
}

/** The same for references to the same configuration: a built-in one's name, or a hash of a package's files. */
export function ocioConfigKey(ref: ColorConfigRef): string {
  if (ref.kind === 'builtin') return ref.name.startsWith('ocio://') ? ref.name : `ocio://${ref.name}`
  let key = keysOfPackages.get(ref)
  if (!key) {
    let hash = hashText(ref.configPath, 2166136261)
    for (const { path, data } of ref.files) hash = hashText(data, hashText(path, hash))
    keysOfPackages.set(ref, (key = `custom-${hash.toString(36)}`))
  }
  return key
}

/** FNV-1a over UTF-16 units. */
export function hashText(text: string, start = 2166136261): number {
  let hash = start
  for (let at = 0; at < text.length; at++) hash = Math.imul(hash ^ text.charCodeAt(at), 16777619) >>> 0
  return hash
}

/** Reads a configuration once per thread. A damaged one fails with the library's message. */
export function loadColorConfig(ref: ColorConfigRef): Promise<LoadedColorConfig> {
  const key = ocioConfigKey(ref)
  let loading = loadedConfigs.get(key)
  if (!loading) {
    loading = readConfig(ref, key).catch((error: unknown) => {
      loadedConfigs.delete(key)
      throw new OcioFailure(error)
    })
    loadedConfigs.set(key, loading)
  }
  return loading
}

export async function listBuiltinOcioConfigs(): Promise<{ name: string; uiName: string; recommended: boolean }[]> {
  const ocio = await loadOcioModule()
  return ocio.builtinConfigs().map(({ path, label, isRecommended }) => ({
    name: path.startsWith('ocio://') ? path : `ocio://${path}`,
    uiName: label,
    recommended: isRecommended,
  }))
}

async function readConfig(ref: ColorConfigRef, key: string): Promise<LoadedColorConfig> {
  const ocio = await loadOcioModule()
  const config = ocio.loadConfig(ref.kind === 'builtin' ? key : writePackage(ocio, ref, key))
  config.validate()
  const { colorSpaces, roles, displays, defaultDisplay, looks } = config.describe()
  const info: OcioConfigInfo = {
    key,
    ocioVersion: ocio.version(),
    colorSpaces,
    roles,
    displays: displays.map(({ name }) => name),
    views: Object.fromEntries(displays.map(({ name, views }) => [name, views.map((view) => view.name)])),
    defaultDisplay,
    defaultViews: Object.fromEntries(displays.map(({ name, defaultView }) => [name, defaultView])),
    looks: looks.map(({ name }) => name),
  }
  const names = new Map<string, string>()
  for (const { name, aliases } of colorSpaces) {
    for (const known of [name, ...aliases]) names.set(known.toLowerCase(), name)
  }
  return { ocio, config, info, displays, transforms: new Map(), names }
}

/** Puts a package's files into the library's own memory, where its relative search paths work. */
function writePackage(ocio: Ocio, ref: ColorConfigRef & { kind: 'custom' }, key: string): string {
  for (const { path, data } of ref.files) ocio.writeFile(packagePath(key, path), base64ToBytes(data))
  return packagePath(key, ref.configPath)
}

/** Paths come from project files; none may leave the package's folder. */
function packagePath(key: string, path: string): string {
  const names = path.replace(/^[\\/]+/, '').split(/[\\/]/)
  const isInside = names.every((name) => name !== '' && name !== '.' && name !== '..' && !/^[a-z]:/i.test(name))
  if (!isInside) throw new Error(`The color configuration has a file outside its folder: ${path}`)
  return `/configs/${key}/${names.join('/')}`
}
