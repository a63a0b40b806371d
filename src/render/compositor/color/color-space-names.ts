import type { Asset, ColorConfigRef, ColorManagementSettings } from '../../../document/records/document-types.ts'
import type { LoadedColorConfig, OcioConfigInfo } from './color-configs.ts'

// Names under which configurations know the same space, the likeliest first. Roles count too.
const SRGB_TEXTURE_SPACES: readonly string[] = [
  'sRGB Encoded Rec.709 (sRGB)',
  'srgb_tx',
  'Utility - sRGB - Texture',
  'sRGB - Texture',
  'srgb_texture',
  'sRGB',
  'color_picking',
  'texture_paint',
  'matte_paint',
]
const LINEAR_REC709_SPACES: readonly string[] = [
  'Linear Rec.709 (sRGB)',
  'lin_srgb',
  'lin_rec709',
  'Utility - Linear - sRGB',
  'linear',
  'scene_linear',
]
const ACES_AP0_SPACES: readonly string[] = ['ACES2065-1', 'lin_ap0', 'ACES - ACES2065-1', 'aces_interchange']
export const ACES_AP1_SPACES: readonly string[] = ['ACEScg', 'lin_ap1', 'ACES - ACEScg', 'scene_linear']

/** The colour space's own name; roles are not looked up. */
export function findColorSpaceName(loaded: LoadedColorConfig, name: string | undefined): string | undefined {
  return name ? loaded.names.get(name.toLowerCase()) : undefined
}

function roleSpace({ roles }: OcioConfigInfo, role: string): string | undefined {
  return Object.hasOwn(roles, role) ? roles[role] : undefined
}

export function firstKnownColorSpace(loaded: LoadedColorConfig, candidates: readonly string[]): string | undefined {
  for (const candidate of candidates) {
    const name = findColorSpaceName(loaded, candidate) ?? findColorSpaceName(loaded, roleSpace(loaded.info, candidate))
    if (name) return name
  }
  return undefined
}

function anyColorSpace({ info }: LoadedColorConfig): string {
  return roleSpace(info, 'default') ?? info.colorSpaces[0]?.name ?? ''
}

/** What colour management starts with when it is switched on for this configuration. */
export function defaultColorManagementSettings(info: OcioConfigInfo, config: ColorConfigRef): ColorManagementSettings {
  const workingSpace =
    roleSpace(info, 'scene_linear') ??
    roleSpace(info, 'compositing_linear') ??
    info.colorSpaces.find(({ encoding }) => encoding === 'scene-linear')?.name ??
    roleSpace(info, 'default') ??
    info.colorSpaces[0]?.name ??
    ''
  const display = info.defaultDisplay || info.displays[0] || ''
  const view = info.defaultViews[display] || info.views[display]?.[0] || ''
  return { enabled: true, config, workingSpace, display, view }
}

/** The space that colour effects mean by an empty name, also while colour management is off. */
export function workingColorSpaceName(
  loaded: LoadedColorConfig,
  settings: ColorManagementSettings | undefined,
): string {
  const own = settings?.enabled ? findColorSpaceName(loaded, settings.workingSpace) : undefined
  return own ?? firstKnownColorSpace(loaded, SRGB_TEXTURE_SPACES) ?? anyColorSpace(loaded)
}

export function requireWorkingSpace(loaded: LoadedColorConfig, { workingSpace }: ColorManagementSettings): string {
  const name = findColorSpaceName(loaded, workingSpace)
  if (!name) throw new Error(`OCIO working space "${workingSpace}" does not exist in the active config.`)
  return name
}

/** The space of colours that are typed or picked, and of everything drawn without media. */
export function authoringColorSpaceName(loaded: LoadedColorConfig, settings: ColorManagementSettings): string {
  return (
    findColorSpaceName(loaded, settings.authoringSpace) ??
    firstKnownColorSpace(loaded, ['color_picking', ...SRGB_TEXTURE_SPACES]) ??
    requireWorkingSpace(loaded, settings)
  )
}

/** Light with sRGB's primaries. */
export function linearRec709SpaceName(loaded: LoadedColorConfig): string | undefined {
  return firstKnownColorSpace(loaded, LINEAR_REC709_SPACES)
}

export function assetColorSpaceName(loaded: LoadedColorConfig, asset: Pick<Asset, 'colorSpace' | 'hdr'>): string {
  return (
    findColorSpaceName(loaded, asset.colorSpace) ??
    firstKnownColorSpace(loaded, candidatesForAsset(asset)) ??
    anyColorSpace(loaded)
  )
}

function candidatesForAsset({ hdr }: Pick<Asset, 'hdr'>): readonly string[] {
  if (hdr?.format !== 'exr') return SRGB_TEXTURE_SPACES
  if (hdr.primaries === 'ap0') return ACES_AP0_SPACES
  return hdr.primaries === 'ap1' ? ACES_AP1_SPACES : LINEAR_REC709_SPACES
}

/** The display and view as asked for, or the configuration's own in place of what it doesn't have. */
export function resolveDisplayView(
  { info }: LoadedColorConfig,
  display: string,
  view: string,
): { display: string; view: string } | null {
  const known = info.displays.includes(display) ? display : info.defaultDisplay || info.displays[0]
  if (!known) return null
  const views = info.views[known] ?? []
  const knownView = views.includes(view) ? view : info.defaultViews[known] || views[0]
  return knownView ? { display: known, view: knownView } : null
}
