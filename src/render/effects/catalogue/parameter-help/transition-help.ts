import type { HelpTable } from './help-table.ts'

export const TRANSITION_HELP: HelpTable = {
  corruption: {
    blockWidth: 'Sets the width of the blocks, in pixels.',
    blockHeight: 'Sets the height of the blocks, in pixels.',
    softness: 'Lets blocks fade instead of vanishing at once.',
  },
  'card-shuffle': {
    columns: 'Sets the number of cards side by side.',
    rows: 'Sets the number of cards on top of each other.',
    flipAxis: 'Selects whether cards turn around their vertical or horizontal middle.',
    randomness: 'Sets how random the order of the cards is. At 0, they turn from left to right.',
  },
  vitrification: {
    displacement: 'Sets how strongly the image is refracted while it vanishes, in pixels.',
    softness: 'Sets how gradually dark and bright areas vanish.',
  },
  'cc-grid-wipe': {
    tileSize: 'Sets the size of the tiles, in pixels.',
    shape: 'Selects the shape of the tiles.',
    softness: 'Softens the edges of the shrinking tiles.',
  },
  'cc-image-wipe': {
    softness: 'Sets how gradually neighboring tones vanish.',
    invert: 'Lets the brightest areas vanish first instead of the darkest.',
  },
  'cc-jaws': {
    direction: 'Turns the seam along which the layer opens.',
    center: 'Sets a point on the seam.',
    toothWidth: 'Sets the width of the teeth, in pixels.',
    toothHeight: 'Sets the height of the teeth, in pixels. At 0, the seam is straight.',
    feather: 'Softens the edges, in pixels.',
  },
  eclipse: {
    center: 'Sets the point from which the layer vanishes.',
    feather: 'Softens the edge of the growing hole, in pixels.',
    glowWidth: 'Sets how far the light around the hole spreads, in pixels.',
    glowIntensity: 'Sets how bright the light around the hole is.',
    glowColor: 'Sets the color of the light around the hole.',
  },
  'cc-line-sweep': {
    direction: 'Sets the direction in which the layer is wiped away.',
    thickness: 'Sets the width of the steps, in pixels.',
    slant: 'Sets how far the steps are staggered, in pixels. At 0, the edge is straight.',
    feather: 'Softens the edge, in pixels.',
  },
  'cc-radial-scalewipe': {
    center: 'Sets the point from which the layer is pushed away.',
    feather: 'Softens the edge of the growing hole, in pixels.',
  },
  'cc-scale-wipe': {
    stretch: 'Sets how fast the layer stretches.',
    direction: 'Sets the direction in which the layer stretches.',
    center: 'Sets a point that stays in place.',
  },
  'alpha-twist': {
    axisAngle: 'Turns the axis around which the layer twists.',
    wave: 'Sets how unevenly the layer twists along the axis. At 0, it turns as one piece.',
  },
  'acidic-decay': {
    warpAmount: 'Sets how far the layer is pulled out of shape while it vanishes, in pixels.',
    noiseScale: 'Sets the size of the decaying patches, in pixels.',
    softness: 'Softens the edges of the decaying patches.',
  },
  'clock-wipe': {
    startAngle: 'Sets the angle at which the wipe begins.',
    blades: 'Sets how many blades wipe at the same time.',
    center: 'Sets the point around which the blades turn.',
    wipe: 'Selects in which direction the blades turn, or lets them open both ways.',
    feather: 'Softens the edges of the blades.',
  },
  'iris-wipe': {
    center: 'Sets the center of the iris.',
    points: 'Sets the number of corners of the iris.',
    roundness: 'Rounds the iris. At 100, it is a circle.',
    rotation: 'Turns the iris.',
    feather: 'Softens the edge of the iris, in pixels.',
  },
  'linear-wipe': {
    wipeAngle: 'Sets the direction of the wipe. At 90°, the layer vanishes from left to right.',
    feather: 'Softens the edge of the wipe, in pixels.',
  },
  'radial-wipe': {
    startAngle: 'Sets the angle at which the wipe begins.',
    center: 'Sets the point around which the wipe turns.',
    wipe: 'Selects in which direction the wipe turns, or lets it open both ways.',
    feather: 'Softens the edge of the wipe.',
  },
  'venetian-blinds': {
    direction: 'Turns the slats. At 0°, they lie horizontally.',
    width: 'Sets the width of the slats, in pixels.',
    feather: 'Softens the edges of the slats, in pixels.',
  },
}
