/**
 * Keeps the accent colours on offer and turns one into CSS. A stored id goes through `accentById`,
 * which falls back to the default entry, and `oklchCss` then writes the numbers of that entry as
 * text. Ids and labels are independent: the entry with the id `pink` is labelled "Sakura", and
 * lookups compare the id alone, so a label can change without touching stored settings.
 */
interface AccentColor {
  readonly id: string
  readonly label: string
  /** OKLCH: lightness, chroma and hue in degrees. */
  readonly l: number
  /**
   * At 0 the colour is a grey and the hue has no effect, as in `graphite` and `silver`.
   */
  readonly c: number
  readonly h: number
}

/**
 * Has to be the id of a palette entry, because the fallback in `accentById` relies on finding it.
 */
export const DEFAULT_ACCENT = 'blurple'

/** In the order in which the preferences show them. */
export const AccentPalette: readonly AccentColor[] = [
  { id: 'crimson', label: 'Crimson', l: 0.58, c: 0.21, h: 0 },
  { id: 'coral', label: 'Coral', l: 0.69, c: 0.17, h: 8 },
  { id: 'pink', label: 'Sakura', l: 0.5971, c: 0.2079, h: 14.2 },
  { id: 'red', label: 'Ruby', l: 0.5845, c: 0.2161, h: 23.1 },
  { id: 'terracotta', label: 'Terracotta', l: 0.6, c: 0.13, h: 34 },
  { id: 'ember', label: 'Ember', l: 0.6534, c: 0.1906, h: 43.8 },
  { id: 'beige', label: 'Sand', l: 0.6801, c: 0.0882, h: 49.2 },
  { id: 'peach', label: 'Peach', l: 0.77, c: 0.12, h: 57 },
  { id: 'amber', label: 'Amber', l: 0.72, c: 0.17, h: 65 },
  { id: 'honey', label: 'Honey', l: 0.68, c: 0.14, h: 75 },
  { id: 'gold', label: 'Gold', l: 0.78, c: 0.16, h: 85 },
  { id: 'citron', label: 'Citron', l: 0.83, c: 0.17, h: 96 },
  { id: 'lime', label: 'Lime', l: 0.72, c: 0.19, h: 105 },
  { id: 'grass', label: 'Grass', l: 0.62, c: 0.18, h: 125 },
  { id: 'sage', label: 'Sage', l: 0.7, c: 0.09, h: 138 },
  { id: 'green', label: 'Forest', l: 0.5819, c: 0.1647, h: 148.9 },
  { id: 'emerald', label: 'Emerald', l: 0.6, c: 0.15, h: 165 },
  { id: 'mint', label: 'Mint', l: 0.77, c: 0.13, h: 174 },
  { id: 'teal', label: 'Jade', l: 0.5833, c: 0.1044, h: 182.1 },
  { id: 'sky', label: 'Sky', l: 0.58, c: 0.13, h: 200 },
  { id: 'glacier', label: 'Glacier', l: 0.75, c: 0.09, h: 210 },
  { id: 'azure', label: 'Azure', l: 0.55, c: 0.14, h: 220 },
  { id: 'cyan', label: 'Tide', l: 0.4899, c: 0.1122, h: 240 },
  { id: 'cobalt', label: 'Cobalt', l: 0.6, c: 0.19, h: 246 },
  { id: 'slate', label: 'Slate', l: 0.5355, c: 0.0505, h: 249.8 },
  { id: 'indigo', label: 'Indigo', l: 0.52, c: 0.18, h: 260 },
  { id: 'blurple', label: 'Aurora', l: 0.5679, c: 0.1998, h: 271.1 },
  { id: 'violet', label: 'Violet', l: 0.53, c: 0.21, h: 285 },
  { id: 'lavender', label: 'Lavender', l: 0.73, c: 0.13, h: 297 },
  { id: 'galaxy', label: 'Galaxy', l: 0.4824, c: 0.2392, h: 308.1 },
  { id: 'magenta', label: 'Magenta', l: 0.56, c: 0.23, h: 322 },
  { id: 'fuchsia', label: 'Fuchsia', l: 0.58, c: 0.22, h: 335 },
  { id: 'orchid', label: 'Orchid', l: 0.72, c: 0.16, h: 342 },
  { id: 'rose', label: 'Rose', l: 0.6, c: 0.21, h: 350 },
  { id: 'graphite', label: 'Graphite', l: 0.57, c: 0, h: 0 },
  { id: 'silver', label: 'Silver', l: 0.74, c: 0, h: 0 },
]

/** An unknown id gives the default accent. */
export function accentById(id: string): AccentColor {
  // The match is exact, case included: "Blurple" is not found and ends at the default.
  const find = (wanted: string) => AccentPalette.find((accent) => accent.id === wanted)
  // The `!` holds only as long as the default stays in the palette.
  return find(id) ?? find(DEFAULT_ACCENT)!
}

/**
 * Writes the numbers unrounded and without fitting them to a gamut: `blurple` gives `oklch(0.5679
 * 0.1998 271.1)`.
 */
export function oklchCss({ l, c, h }: AccentColor): string {
  return `oklch(${l} ${c} ${h})`
}
