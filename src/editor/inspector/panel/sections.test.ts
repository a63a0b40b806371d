/*
 * Checks the inspector's pure logic without rendering anything: the order and opening of sections,
 * the search for effects, and the audio meter's fall over time. Time is passed to the meter as
 * plain milliseconds, so no clock has to be faked.
 */
import { describe, expect, it } from 'vitest'
import { EffectRegistry } from '../../../document/effects/effect-registry.ts'
import { installEffectCatalogue } from '../../../render/effects/catalogue/builtin-effects.ts'
import { INSPECTOR_SECTIONS } from '../../state/dock/dock-panels.ts'
import { meterFraction, MeterLevels } from '../audio-section/meter-levels.ts'
import { groupEffects } from '../effects-browser/effect-groups.ts'
import { completeSectionOrder, moveSection, toggleSection } from './section-order.ts'

describe('sections of the inspector', () => {
  it('keep the stored order, with new ones beside their neighbours', () => {
    const [color, ...others] = INSPECTOR_SECTIONS.filter((id) => id !== 'anchor')
    // The unknown 'gone' is dropped, and the missing sections are filled in behind the stored ones
    // they follow by default.
    expect(completeSectionOrder(['anchor', 'color', 'gone'])).toEqual(['anchor', color, ...others])
    // A stored value that isn't an array gives the default order.
    expect(completeSectionOrder('color')).toEqual(INSPECTOR_SECTIONS)
  })

  it('move before another or to the end', () => {
    // The target's place is looked up after 'align' is taken out: 'audio' is then at 1, and
    // 'align' goes in there.
    expect(moveSection(['color', 'audio', 'align'], 'align', 'audio')).toEqual(['color', 'align', 'audio'])
    expect(moveSection(['color', 'audio', 'align'], 'color', '__end')).toEqual(['audio', 'align', 'color'])
  })

  it('are open one at a time, unless the user wants more', () => {
    expect(toggleSection(['effects'], 'color', true)).toEqual(['effects', 'color'])
    // 'color' is last and so the one showing, which makes this click close it. 'effects' below is
    // in the list but not showing, so its click opens it alone.
    expect(toggleSection(['effects', 'color'], 'color', false)).toEqual([])
    expect(toggleSection(['effects', 'color'], 'effects', false)).toEqual(['effects'])
  })
})

it('finds effects by all their names and never the hidden ones', () => {
  installEffectCatalogue()
  const found = (query: string) => groupEffects(EffectRegistry.values(), query).flatMap(({ effects }) => effects)
  const names = groupEffects(EffectRegistry.values()).map(({ name }) => name)
  expect(names).toEqual(names.toSorted())
  expect(names).toContain('Particles')
  const aliased = [...EffectRegistry.values()].find(({ aliases, hidden }) => aliases?.length && !hidden)!
  // The upper case proves that the search ignores case.
  expect(found(aliased.aliases![0]!.toUpperCase())).toContain(aliased)
  const hidden = [...EffectRegistry.values()].filter((effect) => effect.hidden)
  // Without a hidden effect in the catalogue, the next check would pass without testing anything.
  expect(hidden.length).toBeGreaterThan(0)
  expect(found('').filter((effect) => hidden.includes(effect))).toEqual([])
})

it('lets levels fall slowly, holds their peaks, and remembers clipping for a while', () => {
  const levels = new MeterLevels()
  levels.update({ left: 1, right: 0 }, 1000)
  expect(levels.channels.map(({ level }) => meterFraction(level))).toEqual([1, 0])
  // Ten silent updates cover one second, in which the level falls from 0 to -42 while the peak
  // stays put.
  for (let now = 1100; now <= 2000; now += 100) levels.update(null, now)
  expect(levels.channels[0].level).toBeCloseTo(-42)
  expect(levels.channels[0].peak).toBe(0)
  expect(levels.isClipping(2000)).toBe(true)
  for (let now = 2100; now <= 3000; now += 100) levels.update(null, now)
  // The peak was still 0 a second earlier and is now at -11.2, so its fall began only during this
  // second run.
  expect(levels.channels[0].peak).toBeCloseTo(-14 * 0.8)
  expect(levels.isClipping(3000)).toBe(false)
})
