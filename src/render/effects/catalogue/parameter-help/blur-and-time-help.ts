import type { HelpTable } from './help-table.ts'

const APERTURE_PARAM_HELP = {
  blades:
    'Sets the number of aperture blades, and so the corners of blurred highlights. Below 3, highlights are round.',
  rotation: 'Turns the shape of blurred highlights, in degrees.',
  ratioPercent:
    'Squeezes the aperture. At 50%, it keeps its shape; at 0%, it becomes a horizontal line; at 100%, a vertical one.',
  bloom: 'Sets how strongly bright pixels dominate the blur. Higher values turn small lights into bright discs.',
}

export const BLUR_AND_TIME_HELP: HelpTable = {
  'gaussian-blur': { radius: 'Sets how far the blur spreads, in pixels. Higher values make the layer softer.' },
  'lens-blur': {
    ...APERTURE_PARAM_HELP,
    mode: 'Selects whether the whole layer is blurred, only what lies outside a focus area, or gradually more along a line.',
    radius: 'Sets the size of blurred highlights, in pixels. Higher values put the layer further out of focus.',
    innerScale: 'Sets how much of the focus area stays sharp before the blur begins, as a fraction of its radius.',
    center: 'Sets the center of the focus area.',
    size: 'Sets the horizontal and vertical radius of the focus area. Outside it, the blur has its full strength.',
    linearStart: 'Sets the point at which the layer is still sharp.',
    linearEnd: 'Sets the point from which the blur has its full strength.',
  },
  'blur-map': {
    ...APERTURE_PARAM_HELP,
    blurType: 'Selects a smooth blur or one with the highlights of a camera lens.',
    mapLayer: 'Selects the layer whose pixels control how much each part is blurred.',
    channel: 'Selects which channel of the map layer is read. High values blur most.',
    maxRadius: 'Sets the blur in pixels where the map has its highest value.',
    invert: 'Reverses the map, so that its low values blur most.',
  },
  'high-pass-filter': {
    radius: 'Sets how large details may be to remain visible, in pixels. Lower values keep only the finest edges.',
    amount: 'Sets how strongly details stand out from the middle gray.',
    mode: 'Selects whether details keep their colors or show only differences in brightness.',
  },
  sharpen: { amount: 'Sets how strongly fine edges are emphasized. At 0, the image is unchanged.' },
  'unsharp-mask': {
    amount: 'Sets how strongly edges are emphasized. At 0, the image is unchanged.',
    radius: 'Sets how wide the emphasized edges are, in pixels. Higher values bring out broader detail.',
    threshold:
      'Sets how different neighboring pixels must be to be sharpened. Raise it to leave noise and skin smooth.',
    mode: 'Selects whether only the brightness is sharpened, which keeps colors stable, or each color channel on its own.',
  },
  'detail-sharpen': {
    fine: 'Sets how strongly the finest detail stands out. Negative values soften it.',
    medium: 'Sets how strongly medium-sized detail stands out. Negative values soften it.',
    coarse: 'Sets how strongly broad shapes stand out. Negative values soften them.',
    scale: 'Multiplies the size of all three kinds of detail. Raise it for high-resolution footage.',
    threshold: 'Sets how strong detail must be to be changed. Raise it to leave noise alone.',
  },
  'cc-cross-blur': {
    radiusX: 'Sets how far the horizontal blur spreads, in pixels.',
    radiusY: 'Sets how far the vertical blur spreads, in pixels.',
    transfer: 'Selects how the horizontal and vertical blurs are combined. Add and Screen brighten the cross.',
  },
  'radial-blur': {
    type: 'Selects whether the layer is blurred in circles around the center or in lines toward it.',
    amount: 'Sets the length of the blur: the angle in degrees for Rotate, or the percentage of the way to the center.',
    center: 'Sets the point around which the blur turns or toward which it runs.',
  },
  'fast-box-blur': {
    radius: 'Sets how far the blur spreads, in pixels. Higher values make the layer softer.',
    dimensions: 'Selects whether the layer is blurred in both directions or in only one.',
  },
  'directional-blur': {
    direction: 'Sets the direction of the blur. At 0°, it runs vertically; at 90°, horizontally.',
    length: 'Sets how far the blur spreads along its direction, in pixels.',
  },
  'channel-blur': {
    redBlur: 'Sets how far the red channel is blurred, in pixels.',
    greenBlur: 'Sets how far the green channel is blurred, in pixels.',
    blueBlur: 'Sets how far the blue channel is blurred, in pixels.',
    alphaBlur: "Sets how far the layer's transparency is blurred, in pixels. Has no effect with Repeat Edge Pixels on.",
    dimensions: 'Selects whether the channels are blurred in both directions or in only one.',
  },
  'zoom-blur': {
    amount: 'Sets the length of the streaks in percent. Positive values streak outward, negative values inward.',
    fade: 'Selects whether the streaks keep their strength or fade along their length.',
    center: 'Sets the point from which the streaks run.',
  },
  glow: {
    threshold: 'Sets how bright pixels must be to glow. Lower values make more of the layer glow.',
    radius: 'Sets how far the glow spreads, in pixels.',
    exposure: 'Adjusts the brightness of the glow in stops. Each additional stop doubles it.',
    intensity: 'Multiplies the brightness of the glow. At 0, there is none.',
    falloff: 'Sets how much light reaches the outer glow. Lower values keep it close to the source.',
    softKnee: 'Sets how gradually pixels around the threshold begin to glow.',
    saturation:
      'Sets how colorful the glow is. At 0%, it is white; above 100%, its colors are stronger than the source.',
    glowOnly: 'Shows the glow without the layer, for example to blend it in a separate step.',
  },
  ghosts: {
    echoTime:
      'Sets the time between echoes in milliseconds. Negative values show earlier moments, positive values later ones.',
    numEchoes: 'Sets how many echoes are shown besides the current image.',
    substeps: 'Adds images between the echoes, which turns separate echoes into a continuous trail.',
    startingIntensity: 'Sets the intensity of the current image, from which the echoes decay.',
    decay: 'Sets how much of its intensity each echo keeps from the one before. At 1, all are equally strong.',
    operator: 'Selects how the echoes are combined with each other.',
  },
  stutter: {
    frameRate: 'Sets how many different images are shown per second. Lower values make the motion more jerky.',
  },
  'temporal-blur': {
    vectorDetail:
      'Sets how precisely motion is analyzed. Higher values follow smaller parts but take longer to render.',
    shutterAngle: 'Sets the length of the blur. At 360°, it covers the motion of one whole frame.',
  },
}
