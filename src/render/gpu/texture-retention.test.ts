/*
 * Drives caches of one context through whole frames and checks which keys leave, and when. The
 * context is a bare object, as the retention code only uses it as a WeakMap key.
 */
import { expect, it } from 'vitest'
import { evictRetainedTextures, LONGEST_REST, retainedTextureBytes, TextureRetention } from './texture-retention.ts'

it('evicts what the last three frames did not use, the oldest of all caches first, until the budget holds', () => {
  const gl = {} as WebGL2RenderingContext
  const evicted: string[] = []
  const texts = new TextureRetention(gl, (key) => evicted.push(key))
  const shapes = new TextureRetention(gl, (key) => evicted.push(key))
  shapes.touch('old shape', 40)
  evictRetainedTextures(gl, 10)
  texts.touch('old text', 40)
  shapes.touch('used', 40)
  expect(retainedTextureBytes(gl)).toBe(120)
  for (let frame = 0; frame < 2; frame++) {
    shapes.touch('used')
    evictRetainedTextures(gl, 10)
  }
  expect(evicted).toEqual([])
  shapes.touch('used')
  // Ends frame 3, so only what was last used before frame 1 may go. That is 'old shape' from frame
  // 0, and 120 - 40 then meets the budget of 80.
  evictRetainedTextures(gl, 80)
  expect(evicted).toEqual(['old shape'])
  evictRetainedTextures(gl, 10)
  expect(evicted).toEqual(['old shape', 'old text'])
  expect([...shapes.entries()]).toEqual([['used', { bytes: 40, lastUsed: 3 }]])
})

it('evicts what has rested for very long also while there is room', () => {
  const gl = {} as WebGL2RenderingContext
  const evicted: string[] = []
  const texts = new TextureRetention(gl, (key) => evicted.push(key))
  texts.touch('removed', 1)
  texts.touch('shown', 1)
  for (let frame = 0; frame < LONGEST_REST; frame++) {
    texts.touch('shown')
    expect(evicted).toEqual([])
    evictRetainedTextures(gl)
  }
  // The loop ended frames 0 to 999. Ending frame 1000 moves the limit to 1, above the 0 at which
  // 'removed' was last used.
  evictRetainedTextures(gl)
  expect(evicted).toEqual(['removed'])
  expect(retainedTextureBytes(gl)).toBe(1)
})
