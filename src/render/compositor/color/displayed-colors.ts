import type { ColorManagementSettings } from '../../../document/records/document-types.ts'
import { loadColorConfig, type LoadedColorConfig } from './color-configs.ts'
import { findColorSpaceName } from './color-space-names.ts'

/** What the numbers of finished frames mean, in the words of video frames. */
export interface DisplayedColors {
  primaries: 'bt709' | 'smpte432' | 'bt2020'
  transfer: 'bt709' | 'iec61966-2-1' | 'pq' | 'hlg'
}

/** sRGB counts as well: its films are tagged so everywhere, and players show them as the editor does. */
const ORDINARY: DisplayedColors = { primaries: 'bt709', transfer: 'bt709' }

/** By the names that the built-in configurations give the colour spaces of displays. */
const COLORS_OF_SPACES = Object.entries<DisplayedColors>({
  displayp3_display: { primaries: 'smpte432', transfer: 'iec61966-2-1' },
  displayp3_hdr_display: { primaries: 'smpte432', transfer: 'iec61966-2-1' },
  // No film can say its gamma of 2.6.
  p3d65_display: { primaries: 'smpte432', transfer: 'bt709' },
  st2084_p3d65_display: { primaries: 'smpte432', transfer: 'pq' },
  rec1886_rec2020_display: { primaries: 'bt2020', transfer: 'bt709' },
  rec2100_pq_display: { primaries: 'bt2020', transfer: 'pq' },
  rec2100_hlg_display: { primaries: 'bt2020', transfer: 'hlg' },
})

/** A studio's own configuration says it in its names. All others are taken for ordinary displays. */
function colorsOfName(space: string): DisplayedColors {
  const primaries = /2020|2100/.test(space) ? 'bt2020' : /p3/i.test(space) ? 'smpte432' : 'bt709'
  return { primaries, transfer: /pq|st.?2084/i.test(space) ? 'pq' : /hlg/i.test(space) ? 'hlg' : 'bt709' }
}

export async function loadDisplayedColors(settings: ColorManagementSettings | undefined): Promise<DisplayedColors> {
  return settings?.enabled ? displayedColorsOf(await loadColorConfig(settings.config), settings) : ORDINARY
}

export function displayedColorsOf(
  loaded: LoadedColorConfig,
  { display, view }: Pick<ColorManagementSettings, 'display' | 'view'>,
): DisplayedColors {
  const views = loaded.displays.find(({ name }) => name === display)?.views
  const named = views?.find(({ name }) => name === view)?.colorSpace
  const space = findColorSpaceName(loaded, named === '<USE_DISPLAY_NAME>' ? display : named)
  const known = COLORS_OF_SPACES.find(([alias]) => space && findColorSpaceName(loaded, alias) === space)
  return known ? known[1] : colorsOfName(space ?? '')
}

/** What a canvas has to say of the frames that it shows. It knows only these two spaces. */
export function canvasColorSpace({ primaries, transfer }: DisplayedColors): PredefinedColorSpace {
  return primaries === 'smpte432' && transfer !== 'pq' ? 'display-p3' : 'srgb'
}
