/*
 * Turns the parameters of a colour effect into a key and a delayed build of its transform.
 * `ocioEffectTransformSpec` finds the working space, lets the function registered for the effect
 * id resolve names and files, and wraps the result. Computing the key needs no processor, so a
 * caller can look up earlier work before it calls `build`. LUT files reach the library's memory
 * only during a build, and a set shared by the whole module remembers which paths were written.
 */
import type { ProcessorRequest } from '../../../../vendor/opencolorio/ocio.mjs'
import { base64ToBytes } from '../../../base/base64.ts'
import type { ColorManagementSettings, LutFile } from '../../../document/records/document-types.ts'
import { LUT_INTERPOLATIONS } from '../../effects/catalogue/lut-and-ocio.ts'
import { hashText, type LoadedColorConfig, type ColorTransform } from './color-configs.ts'
import { findColorSpaceName, resolveDisplayView, workingColorSpaceName } from './color-space-names.ts'
import { buildTransform } from './color-transforms.ts'

/** What a colour effect does; effects with the same key do the same. */
interface EffectTransformSpec {
  key: string
  build: () => ColorTransform
}

type Params = Readonly<Record<string, unknown>>
type Direction = 'forward' | 'inverse'

interface EffectSetting {
  loaded: LoadedColorConfig
  params: Params
  workingSpace: string
  lutFiles: readonly LutFile[]
}

/** The part of a key that tells two settings apart, and what the library is asked for. Null when nothing changes. */
type EffectRequest = { key: readonly string[]; requests: () => ProcessorRequest[] } | null

const textParam = (params: Params, name: string) => {
  const value = params[name]
  return typeof value === 'string' ? value : ''
}

/**
 * Values may be fractional or missing: 1.6 becomes 2, and anything that isn't a finite number
 * becomes 0.
 */
const enumParam = (params: Params, name: string) => {
  const value = Number(params[name])
  return Number.isFinite(value) ? Math.round(value) : 0
}

const directionParam = (params: Params, name: string): Direction =>
  enumParam(params, name) === 1 ? 'inverse' : 'forward'

/**
 * An empty or unknown name falls back to the working space.
 */
const spaceParam = ({ loaded, params, workingSpace }: EffectSetting, name: string) =>
  findColorSpaceName(loaded, textParam(params, name)) ?? workingSpace

const requestsByEffect: ReadonlyMap<string, (setting: EffectSetting) => EffectRequest> = new Map([
  ['ocio-colorspace', colorSpaceRequest],
  ['ocio-display', displayRequest],
  ['ocio-look', lookRequest],
  ['lut', (setting) => fileRequest(setting, setting.workingSpace)],
  ['ocio-file', (setting) => fileRequest(setting, spaceParam(setting, 'workingSpace'))],
])

/** Null when the effect leaves the picture as it is: equal spaces, an unknown look, a missing file. */
export function ocioEffectTransformSpec(
  loaded: LoadedColorConfig,
  settings: ColorManagementSettings | undefined,
  effectId: string,
  params: Params,
  lutFiles: readonly LutFile[],
): EffectTransformSpec | null {
  const workingSpace = workingColorSpaceName(loaded, settings)
  const request = requestsByEffect.get(effectId)?.({ loaded, params, workingSpace, lutFiles })
  if (!request) return null
  return {
    key: ['fx', loaded.info.key, effectId, ...request.key].join('|'),
    build: () => buildTransform(loaded, request.requests()),
  }
}

function colorSpaceRequest(setting: EffectSetting): EffectRequest {
  const src = spaceParam(setting, 'inputSpace')
  const dst = spaceParam(setting, 'outputSpace')
  // Names are resolved before this comparison, so two aliases of one space also count as equal.
  return src === dst ? null : { key: [src, dst], requests: () => [{ type: 'colorspace', src, dst }] }
}

function displayRequest(setting: EffectSetting): EffectRequest {
  const { loaded, params } = setting
  const shown = resolveDisplayView(loaded, textParam(params, 'display'), textParam(params, 'view'))
  if (!shown) return null
  const src = spaceParam(setting, 'inputSpace')
  const direction = directionParam(params, 'invert')
  return {
    key: [src, shown.display, shown.view, direction],
    requests: () => [{ type: 'display', src, ...shown, direction }],
  }
}

function lookRequest(setting: EffectSetting): EffectRequest {
  const { loaded, params } = setting
  const looks = textParam(params, 'look')
  if (!loaded.info.looks.includes(looks)) return null
  const src = spaceParam(setting, 'inputSpace')
  // An empty output means the input space, whereas a name that is set but unknown falls back to
  // the working space.
  const dst = textParam(params, 'outputSpace') ? spaceParam(setting, 'outputSpace') : src
  const direction = directionParam(params, 'direction')
  return { key: [looks, src, dst, direction], requests: () => [{ type: 'look', src, dst, looks, direction }] }
}

function fileRequest({ loaded, params, workingSpace, lutFiles }: EffectSetting, fileSpace: string): EffectRequest {
  const id = textParam(params, 'file')
  const file = lutFiles.find((candidate) => candidate.id === id)
  if (!file) return null
  const direction = directionParam(params, 'direction')
  // An index outside the table gives `best`.
  const interpolation = LUT_INTERPOLATIONS[enumParam(params, 'interpolation')] ?? 'best'
  // The file counts by its id and not its data, so contents must stay the same under one id.
  return {
    key: [file.id, direction, interpolation, fileSpace, workingSpace],
    requests: () => {
      const apply: ProcessorRequest = {
        type: 'file',
        src: writeLutFile(loaded, file),
        direction,
        // The library reads no file with cubic steps in between; its best is the nearest to that.
        interpolation: interpolation === 'cubic' ? 'best' : interpolation,
      }
      // The table expects values in `fileSpace`, so the picture is converted there and back around
      // it. For the `lut` effect both spaces are the same and the table is applied alone.
      if (fileSpace === workingSpace) return [apply]
      return [
        { type: 'colorspace', src: workingSpace, dst: fileSpace },
        apply,
        { type: 'colorspace', src: fileSpace, dst: workingSpace },
      ]
    },
  }
}

/**
 * Holds paths only, for the lifetime of the module, across configurations.
 */
const writtenLuts = new Set<string>()

/** Puts the file into the library's memory once. Ids and names come from project files and become part of a path. */
function writeLutFile({ ocio }: LoadedColorConfig, { id, name, data }: LutFile): string {
  // Ids of the form `lutFileIdentity` makes are used directly. Any other id is hashed together
  // with the data, so that it can't add path segments and different contents normally get
  // different folders.
  const folder = /^[0-9a-f]{24}$/.test(id) ? id : `other-${hashText(data, hashText(id)).toString(36)}`
  // Separators are replaced too, and a run of other characters becomes one underscore: `my lut
  // (1).cube` turns into `my_lut_1_.cube`.
  const safeName = name.replace(/[^\p{L}\p{N}_.-]+/gu, '_')
  // A name that is empty or only dots, such as `..`, would not name a file, so a fixed one takes
  // its place.
  const path = `/luts/${folder}/${/^\.*$/.test(safeName) ? 'lut.cube' : safeName}`
  if (!writtenLuts.has(path)) {
    ocio.writeFile(path, base64ToBytes(data))
    // Recorded after the write, so a write that throws is tried again next time.
    writtenLuts.add(path)
  }
  return path
}

/** The id under which a picked file is stored, so that the same file is stored once. */
export async function lutFileIdentity(bytes: Uint8Array<ArrayBuffer>): Promise<string> {
  const digest = new Uint8Array(await crypto.subtle.digest('SHA-256', bytes))
  // Twelve bytes of the digest give 24 lower-case hex digits, the form `writeLutFile` accepts as a
  // folder; the two must change together.
  return Array.from(digest.subarray(0, 12), (byte) => byte.toString(16).padStart(2, '0')).join('')
}
