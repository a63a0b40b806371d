const UPPER_CASE = 'ABCDEFGHIJKLMNOPQRSTUVWXYZ'
const DIGITS = '0123456789'

/** What Character Decode scrambles with, in stored order. */
export const DECODE_CHARSETS: readonly { label: string; characters: string }[] = [
  { label: 'Symbols', characters: '!<>-_\\/[]{}=+*^?#$%&@~' },
  { label: 'Letters + Digits', characters: UPPER_CASE + UPPER_CASE.toLowerCase() + DIGITS },
  { label: 'Binary', characters: '01' },
  { label: 'Hex', characters: `${DIGITS}ABCDEF` },
]

/** A number from 0 to 1 that looks random and is the same for the same input. */
export function textHash(value: number): number {
  const wild = 43758.5453123 * Math.sin(127.1 * value + 311.7)
  return wild - Math.floor(wild)
}
