/*
 * Maps token styles, bracket depths and layer colours to inline style declarations. The editor's
 * marks and the title of the hover help use the same strings, so a token looks alike in both.
 */
import type { EditorToken, EditorTokenStyle } from './scan-tokens.ts'

export const TOKEN_COLORS: Readonly<Record<EditorTokenStyle, string>> = {
  variable: '#d6d9e0',
  keyword: '#d99bff',
  builtin: '#52e0ff',
  function: '#ffe06a',
  property: '#ff8fce',
  number: '#ffac70',
  string: '#a8f078',
  comment: 'rgb(255 255 255 / 42%)',
  operator: '#b4bcd0',
  bracket: 'rgb(255 255 255 / 55%)',
  plain: 'inherit',
  axisX: '#ff6b6b',
  axisY: '#5ee08a',
  axisZ: '#6ba8ff',
}

/**
 * Borrowed from the token colours, so changing one of those styles recolours brackets too.
 */
const RAINBOW_BRACKET_COLORS = (['function', 'keyword', 'builtin', 'string', 'property'] as const).map(
  (style) => TOKEN_COLORS[style],
)

// A look is a list of style declarations.

export function styleLook(style: EditorTokenStyle): string {
  const shape = style === 'comment' ? '; font-style: italic' : style.startsWith('axis') ? '; font-weight: 600' : ''
  return `color: ${TOKEN_COLORS[style]}${shape}`
}

export function bracketLook(depth: number): string {
  // Colours repeat after five levels: depth 6 takes 6 % 5 = 1, the keyword colour.
  return `color: ${RAINBOW_BRACKET_COLORS[depth % RAINBOW_BRACKET_COLORS.length] ?? 'var(--foreground)'}`
}

export function tokenLook(token: EditorToken): string {
  if (token.kind === 'text') return styleLook(token.style)
  // Label colours come from project files; anything else would add declarations of its own.
  const isColor = token.color !== null && CSS.supports('color', token.color)
  // Mixing in white lightens the layer's colour. Missing layers and unusable colours fall back to
  // the muted one.
  return `color: ${isColor ? `color-mix(in oklab, ${token.color} 65%, white)` : 'var(--muted-foreground)'}; font-weight: 600`
}
