import type { HelpTable } from './help-table.ts'

const TEXT_UNIT_PARAM_HELP = {
  blur: 'Sets how much each letter or word is blurred, in pixels.',
  colorize: 'Also changes the color of the text.',
}

const TEXT_TRANSITION_PARAM_HELP = {
  ...TEXT_UNIT_PARAM_HELP,
  completion:
    'Sets how much of the text has arrived. At 0%, all of it is in its starting state; at 100%, the text is complete.',
  softness: 'Sets how many letters or words move at the same time. At 0, they arrive one after another.',
  order: 'Selects whether letters or words arrive in reading order or at random.',
  easing: 'Selects how the movement of each letter or word speeds up and slows down.',
  easingAmount: 'Sets how strongly the easing applies. At 0, the movement is even.',
  position: 'Sets how far from its place each letter or word starts, in pixels.',
  scale: 'Sets the size at which each letter or word starts, in percent.',
  rotation: 'Sets the angle at which each letter or word starts.',
  opacity: 'Sets the opacity at which each letter or word starts.',
  color: 'Sets the color in which each letter or word starts.',
}

const TEXT_VARIATION_PARAM_HELP = {
  ...TEXT_UNIT_PARAM_HELP,
  mode: 'Selects whether letters or words vary at random, in waves, all alike or in a pulse that runs through the text.',
  progress: 'Sets the place of the pulse. Animate this value from 0% to 100% to let it run through the text.',
  waveWidth: 'Sets the length of a wave or the width of the pulse, in letters or words.',
  pulseSmoothness: 'Sets how gradually the pulse rises and falls. At 0, it begins and ends at once.',
  evolution: 'Changes the variation continuously. Animate this value to keep the text in motion.',
  bidirectional: 'Lets values vary in both directions, for example both up and down.',
  position: 'Sets how far letters or words move from their places, in pixels.',
  scale: 'Sets how much the size of letters or words changes, in percent.',
  rotation: 'Sets how far letters or words turn.',
  opacity: 'Sets how much opacity letters or words lose.',
  color: 'Sets the color toward which letters or words change.',
}

export const TEXT_HELP: HelpTable = {
  'text-typewriter': {
    completion: 'Sets how much text is revealed, from no characters at 0% to all characters at 100%.',
    cursor: 'Selects whether a cursor follows the text, and whether it blinks.',
    cursorShape: 'Selects the shape of the cursor.',
    blinkRate: 'Sets how many times per second the cursor blinks.',
    cursorGap:
      'Sets the gap between the revealed text and cursor as a percentage of font size. Negative values move the cursor into the last glyph.',
    cursorSize: 'Sets the width of the cursor as a percentage of font size.',
    cursorWidth: "Sets the thickness of the cursor's lines as a percentage of font size.",
  },
  'text-decode': {
    completion: 'Sets how much text is decoded, from no characters at 0% to the complete text at 100%.',
    offset: 'Sets how many scrambled characters run ahead of the decoded text.',
    charset: 'Selects the characters with which the text is scrambled.',
    rate: 'Sets how many times per second the scrambled characters change.',
  },
  'text-transform-letter': TEXT_TRANSITION_PARAM_HELP,
  'text-transform-word': TEXT_TRANSITION_PARAM_HELP,
  'text-random-letter': TEXT_VARIATION_PARAM_HELP,
  'text-random-word': TEXT_VARIATION_PARAM_HELP,
  'text-path': {
    pathLayer: 'Selects the shape along which the text runs.',
    offset: 'Moves the text along the path, in percent of its length. Animate this value to make it travel.',
    pathOffset: 'Moves the text away from the path, in pixels.',
    flip: 'Lets the text run the other way, on the other side of the path.',
    orient: 'Turns each character with the path. When off, all stand upright.',
  },
  'text-tracking': { amount: 'Adds space between characters. Negative values bring them closer together.' },
}
