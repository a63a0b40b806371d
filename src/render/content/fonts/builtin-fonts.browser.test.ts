import { expect, it } from 'vitest'
import { registerBuiltinFonts } from './builtin-fonts.ts'

it('has the letters of names from all over Europe and Vietnam, fractions and arrows in the font of new titles', async () => {
  registerBuiltinFonts()
  const canvas = new OffscreenCanvas(1, 1).getContext('2d')!
  // A letter that the font lacks is as wide as in the font that comes next.
  const lettersLacking = () =>
    'c č Ž ś Ş ă ő ị Ж ѝ Ω ἀ ½ ⅓ ⅞ ↑ → ≤'.split(' ').filter((letter) => {
      const [inMonospace, inSerif] = ['monospace', 'serif'].map((next) => {
        canvas.font = `600 100px Inter, ${next}`
        return canvas.measureText(letter).width
      })
      return inMonospace !== inSerif
    })
  await expect.poll(lettersLacking).toEqual([])
})
