import { expect, it } from 'vitest'
import { cleanTooltipText } from './element-tooltip.ts'
import { GLOBAL_TOOLTIP_ROWS, SYNONYMOUS_LABELS } from './global-tooltip-texts.ts'
import { SCOPED_TOOLTIP_ROWS } from './scoped-tooltip-texts.ts'
import { lookupTooltipText, normalizeTooltipLabel } from './tooltip-lookup.ts'

const discard = "Discard the crop box and keep the composition's current bounds."
const half = 'Render the preview at half the width and height to reduce processing and memory use.'

it.each([
  [['Cancel crop'], discard],
  [['  cancel   CROP... '], discard],
  [['Cancel crop (Esc)'], discard],
  [['Remove all faulty trackers (12)'], 'Delete the trackers that lost their point or follow it badly.'],
  [['Save', 'Save Effects Preset'], 'Store the selected effects and included animation as a reusable preset.'],
  [['Cancel', 'Save Effects Preset'], 'Close this dialog without committing its pending changes.'],
  [['Half', 'Preview Quality', true], half],
  [['Half · 960 × 540', 'Preview resolution', true], half],
  [['Save', 'Preview resolution', true], null],
  [
    ['Match composition (25 fps)', 'Frame rate preset', true],
    "Use the composition's own frame rate for the rendered output.",
  ],
  [
    ['29.97 FPS', 'Frame rate preset', true],
    "Write 29.97 FPS to the output video without changing the composition's timing.",
  ],
  [['Search Font family…'], 'Filter the font family list by the text you enter.'],
  [['Anchor Top Left'], "Move the layer's pivot to the top left of its bounds while keeping its artwork in place."],
  [['Reset Corner Pin'], 'Restore Corner Pin to its default setting.'],
  [['Reset'], "Restore this control's default settings instead of keeping its current adjustments."],
  [['Delete workspace'], 'Remove this saved arrangement of panels.'],
  [['Trackball rotation'], null],
] as const)('finds the text of %j', (args, text) => {
  expect(lookupTooltipText(...(args as unknown as Parameters<typeof lookupTooltipText>))).toBe(text)
})

it('has one text of one or two short sentences for every label', () => {
  const labels = [...GLOBAL_TOOLTIP_ROWS, ...SYNONYMOUS_LABELS].map(([label]) => normalizeTooltipLabel(label))
  const scoped = Object.values(SCOPED_TOOLTIP_ROWS).flatMap((rows) => Object.values(rows))
  const texts = [...GLOBAL_TOOLTIP_ROWS.map(([, text]) => text), ...scoped]
  expect([new Set(labels).size, new Set(texts).size]).toEqual([labels.length, texts.length])
  expect(texts.filter((text) => text.length > 114 || !text.endsWith('.') || cleanTooltipText(text) !== text)).toEqual(
    [],
  )
  const missing = SYNONYMOUS_LABELS.filter(([label]) => lookupTooltipText(label) === null)
  expect(missing).toEqual([])
})

it.each([
  ['Play. Shortcut: Space. Loops.', 'Play. Loops.'],
  ['Puppet (P) or Redo (Ctrl+Shift+Z) now (F12)', 'Puppet or Redo now'],
  ['Pick a layer, Esc to cancel', 'Pick a layer'],
  ['Pick a layer. Press Escape to cancel.', 'Pick a layer.'],
  ['Solo — only this', 'Solo, only this'],
])('cleans %j', (text, clean) => expect(cleanTooltipText(text)).toBe(clean))
