import { expect, it } from 'vitest'
import { decodeSoundAside } from './decode-aside.ts'
import { wavUrl } from './testing/wav-url.ts'

it('mixes the channels of a sound, at its own rate', async () => {
  const left = Array.from({ length: 20000 }, (_, i) => (i % 100) / 200)
  const right = left.map((value) => -value / 2)
  const { pcm, sampleRate } = await decodeSoundAside(wavUrl(left, right))
  expect([sampleRate, pcm.length]).toEqual([8000, 20000])
  for (const i of [0, 99, 12345, 19999]) expect(pcm[i]).toBeCloseTo(left[i]! / 4, 3)
})

it('fails for files without sound', async () => {
  await expect(decodeSoundAside(URL.createObjectURL(new Blob(['nothing'])))).rejects.toThrow(
    'unsupported or unrecognizable format',
  )
})

it('fails at once when the media are gone', async () => {
  const url = wavUrl([0.5], [0.5])
  URL.revokeObjectURL(url)
  await expect(decodeSoundAside(url)).rejects.toThrow('Failed to fetch')
})
