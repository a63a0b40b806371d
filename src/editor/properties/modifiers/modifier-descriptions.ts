import type { ModifierKind } from '../../../document/records/property-types.ts'

/** One sentence for each kind: in the menu that adds modifiers, and on the header of a card. */
export const MODIFIER_DESCRIPTIONS: Readonly<Record<ModifierKind, string>> = {
  wiggle: 'Moves the value about at random, as often and as far as you set.',
  loop: 'Repeats the animation beyond its first or last keyframe.',
  bounce: 'Lets the value rebound from each keyframe that it reaches, lower every time.',
  overshoot: 'Carries the value past each keyframe and lets it swing back.',
  textvar: 'Places a running clock, counter or frame number in the text.',
  audio: 'Drives the value with the loudness of a layer’s sound.',
  time: 'Changes the value steadily as time passes.',
  parent: 'Lets the value follow another property.',
  framedrop: 'Updates the value at a frame rate of its own, for a stepped look.',
  formula: 'Computes the value from a formula.',
}

type Texts = Readonly<Record<string, string>>

/** By the name of the setting. */
const SETTING_HELP: Readonly<Partial<Record<ModifierKind, Texts>>> = {
  wiggle: {
    frequency: 'How many times a second the value changes direction.',
    amplitude: 'How far the value strays from its own, at most.',
    phase: 'Moves along the random motion: another phase gives another motion.',
  },
  bounce: {
    amplitude: 'How high the first rebound goes, in percent of the speed at which the keyframe is reached.',
    decay: 'How quickly the rebounds die down.',
    maxBounces: 'How often the value rebounds before it rests.',
  },
  overshoot: {
    amplitude: 'How far the value swings past the keyframe.',
    frequency: 'How many times a second the value swings.',
    decay: 'How quickly the swinging dies down.',
  },
  textvar: {
    timeOffset: 'Added to the time that is shown.',
    counterValue: 'The number that is shown; give it keyframes to make it count.',
    frameOffset: 'Added to the frame number that is shown.',
  },
  audio: {
    multiplier: 'How much the loudest sound changes the value.',
    averageTime: 'Evens out the sound over this time, for a calmer motion.',
  },
  time: { multiplier: 'How much the value changes each second.' },
  parent: {
    multiplier: 'The followed value is multiplied by this.',
    shift: 'Added to the followed value.',
  },
  framedrop: { frameRate: 'How many times a second the value is updated.' },
}

/** Help on one setting of a modifier; Y and Z share the text of X. */
export function modifierSettingHelp(kind: ModifierKind, setting: string): string | undefined {
  const texts = SETTING_HELP[kind]
  const name = setting.replace(/[YZ]$/, '')
  return texts && Object.hasOwn(texts, name) ? texts[name] : undefined
}

const AXIS_HELP = 'Lets the modifier change this axis.'

/** By the accessible name of the control. */
const CONTROL_HELP: Readonly<Partial<Record<ModifierKind, Texts>>> = {
  loop: {
    'loop type': 'Whether the animation repeats, runs back and forth, adds up or goes on at its last speed.',
    'loop direction': 'Whether it loops before the first keyframe, after the last one, or both.',
  },
  textvar: {
    'variable mode': 'What the variable shows.',
    'time format': 'How the time is written.',
    'decimal places': 'Digits after the decimal point.',
    'thousands separator': 'Groups the digits of long numbers.',
    'zero padding digits': 'Shorter numbers get zeros in front.',
  },
  audio: {
    'audio source layer': 'The layer whose sound drives the value.',
  },
}

/** What the tooltip of a control in a modifier's card says; null leaves it to the control's own title. */
export function modifierSettingDescription(kind: string, controlName: string): string | null {
  const name = controlName.toLowerCase()
  if (/ axis [xyz]$/.test(name)) return AXIS_HELP
  const texts = Object.hasOwn(CONTROL_HELP, kind) ? CONTROL_HELP[kind as ModifierKind] : undefined
  return texts && Object.hasOwn(texts, name) ? texts[name]! : null
}
