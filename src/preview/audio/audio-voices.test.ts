/*
 * Guards the search for sound against walking every path through nested compositions.
 */
import { expect, it } from 'vitest'
import { createComposition, createLayer } from '../../document/layers/layer-factory.ts'
import { collectAudioSources } from './audio-voices.ts'

it('does not look for sound in each of the millions of places where silent compositions are shown', () => {
  const compositions = Array.from({ length: 9 }, () => createComposition())
  compositions.forEach((comp, index) => {
    // The last one has no next, so the chain ends there, with 12 to the power of 8 paths leading
    // to it.
    const compId = compositions[index + 1]?.id
    if (compId) comp.layers = Array.from({ length: 12 }, () => createLayer('precomp', comp, { compId }))
  })
  expect(collectAudioSources({ compositions, assets: [] }, compositions[0]!, 0)).toEqual([])
})
