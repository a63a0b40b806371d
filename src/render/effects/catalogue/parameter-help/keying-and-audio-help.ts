import { HELP_BLEND_WITH_ORIGINAL, HELP_MIX, type HelpTable } from './help-table.ts'

export const KEYING_AND_MASK_HELP: HelpTable = {
  'chroma-key': {
    keyColor: 'Sets the color of the screen to remove. Pick it close to the subject.',
    screenGain: 'Sets how strongly the screen color is removed. Raise it until the screen is fully transparent.',
    screenBalance:
      'Balances the two other color channels against the screen. Adjust it when parts of the subject turn transparent.',
    clipBlack: 'Makes everything below this opacity fully transparent. Raise it to clean up the screen.',
    clipWhite: 'Makes everything above this opacity fully opaque. Lower it to close holes in the subject.',
    spillSuppression: 'Removes the color that the screen casts on the subject.',
    despillBias: 'Sets how much of the brightness lost with the spill is given back.',
    matteChoke: 'Moves the edge of the subject. Positive values shrink it, negative values grow it.',
    matteSoftness: 'Softens the edge of the subject, in pixels.',
    view: 'Selects what is shown: the result, or an aid for adjusting the key.',
  },
  'linear-color-key': {
    keyColor: 'Sets the color to remove or keep.',
    matchColors: 'Selects whether colors are compared as a whole, by their hue or by their color without brightness.',
    tolerance: 'Sets how similar colors must be to match. Higher values match more of them.',
    softness: 'Sets how gradually colors beyond the tolerance become opaque.',
    keyOperation: 'Selects whether matching colors are removed or are the only ones kept.',
    view: 'Selects whether the result or only the matte is shown.',
  },
  'alpha-offset': {
    choke: "Moves the layer's edge, in pixels. Positive values shrink the layer, negative values grow it.",
  },
  mask: {
    path: 'Sets the outline of the mask.',
    mode: 'Selects whether the mask adds to the visible area, cuts out of it or does nothing.',
    feather: 'Softens the edge of the mask, in pixels.',
    opacity: 'Sets how strongly the mask applies.',
    expansion: 'Moves the edge of the mask, in pixels. Positive values grow it, negative values shrink it.',
    inverted: 'Exchanges the inside and the outside of the mask.',
  },
  stencil: {
    stencilLayer: 'Selects the layer that decides which parts of this one are visible.',
    channel: 'Selects which channel of the stencil layer is read. High values keep this layer visible.',
    invert: 'Reverses the stencil, so that its high values hide this layer.',
    blend: HELP_BLEND_WITH_ORIGINAL,
  },
}

export const AUDIO_HELP: HelpTable = {
  'audio-spectrum': {
    audioLayer: 'Selects the layer whose sound is shown.',
    path: 'Selects the mask along whose outline the spectrum is drawn.',
    frequency: 'Sets the lowest and highest frequency that are shown.',
    displayStyle: 'Selects how the spectrum is drawn.',
    frequencyBands: 'Sets into how many bands the frequencies are divided.',
    maximumHeight: 'Sets the height of the loudest band in pixels, across both sides.',
    audioOffset: 'Shifts the sound against the image. Positive values show what is heard later.',
    averageTime: 'Averages the spectrum over this time. Higher values make it calmer.',
    thickness: 'Sets how thick bars, dots and lines are, in pixels.',
    color: 'Sets the color of the spectrum.',
    sideOptions: 'Selects on which side of the path the spectrum is drawn.',
    durationAveraging: 'Holds short peaks a little longer, which reduces flicker.',
    compositeOnOriginal: 'Draws the spectrum over the layer. When off, only the spectrum is visible.',
  },
  'audio-reverb': {
    mix: HELP_MIX,
    roomSize: 'Sets the size of the room. Larger rooms ring longer.',
    decay: 'Sets how long the reverb takes to fade, in seconds.',
    damping: 'Sets how much the room absorbs high frequencies. Higher values sound darker.',
    preDelay: 'Sets the time before the reverb begins, in milliseconds.',
  },
  'audio-delay': {
    time: 'Sets the time between echoes, in milliseconds.',
    feedback: 'Sets how much of each echo is repeated. Higher values give more echoes.',
    mix: HELP_MIX,
    stereoOffset: 'Gives the left and right channels different delays, which widens the sound.',
  },
  'audio-pitch': {
    semitones: 'Shifts pitch in semitones without changing duration. A shift of 12 semitones equals one octave.',
    cents: 'Fine-tunes the pitch in hundredths of a semitone.',
    highQuality: 'Shifts the pitch more smoothly, which takes more computing power.',
  },
  'audio-bitcrusher': {
    bits: 'Sets how many bits each sample has. Lower values sound rougher.',
    reduction: 'Sets how many samples each value is held for. Higher values sound duller and more metallic.',
    mix: HELP_MIX,
  },
  'audio-distortion': {
    drive: 'Sets how strongly the sound is saturated.',
    tone: 'Sets how bright the distorted sound is. Lower values remove high frequencies.',
    outputGain: 'Adjusts the volume after the distortion, in decibels.',
    mix: HELP_MIX,
  },
  'audio-pan': {
    pan: 'Moves the sound between the left and right speakers. Negative values move it left, positive values right.',
    width: 'Sets how wide the stereo image is. At 0, the sound is mono; at 100, it is unchanged.',
  },
  'audio-bass-treble': {
    bass: 'Raises or lowers low frequencies, in decibels.',
    treble: 'Raises or lowers high frequencies, in decibels.',
    outputGain: 'Adjusts the volume after the filters, in decibels.',
  },
}
