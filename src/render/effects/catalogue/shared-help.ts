// The first and the last of these describe opposite scales.

export const HELP_BLEND_WITH_ORIGINAL =
  'Blends the processed image with the original. At 0%, only the effect is visible; at 100%, only the original is visible.'

export const HELP_BLEND_MODE = 'Selects how the effect combines with the image underneath it.'

export const HELP_MIX =
  'Blends the original with the processed result. At 0%, the image is unchanged; at 100%, the effect is fully applied.'

/** For parameters that many effects share and that say nothing themselves. */
export const SHARED_PARAM_HELP: ReadonlyMap<string, string> = new Map([
  ['quality', 'Sets rendering precision. Higher settings improve the result but take longer to render.'],
  ['seed', 'Sets the random pattern. Use the same value to reproduce the same variation.'],
  ['randomSeed', 'Sets the random pattern. Use the same value to reproduce the same variation.'],
  ['repeatEdge', 'Extends the outermost pixels beyond the layer bounds to prevent transparent edges.'],
  [
    'completion',
    'Sets how far the transition has progressed, from its initial state at 0% to its final state at 100%.',
  ],
  ['uniformScale', 'Links the horizontal and vertical scale values so they change together.'],
])
