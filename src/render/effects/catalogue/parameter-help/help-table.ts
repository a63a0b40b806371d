/** Texts by effect id and parameter id: one or two sentences on what a parameter sets. */
export type HelpTable = Readonly<Record<string, Readonly<Record<string, string>>>>

// The first and the last of these describe opposite scales.

export const HELP_BLEND_WITH_ORIGINAL =
  'Blends the processed image with the original. At 0%, only the effect is visible; at 100%, only the original is visible.'

export const HELP_BLEND_MODE = 'Selects how the effect combines with the image underneath it.'

export const HELP_MIX =
  'Blends the original with the processed result. At 0%, the image is unchanged; at 100%, the effect is fully applied.'
