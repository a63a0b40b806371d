/*
 * Checks that a frame asked for before the player has its film comes from the decoder, as a
 * VideoFrame.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { createTestFilm } from '../testing/test-film.ts'
import { VideoEntry } from './video-entry.ts'

it('takes the decoded frame, not the player’s, when the index is read before the player is ready', async () => {
  const url = URL.createObjectURL(await createTestFilm({ frames: 10, width: 16, height: 16 }))
  const player = document.createElement('video')
  // The player gets its film only when the test says so.
  Object.defineProperty(player, 'src', { set() {} })
  const creating = vi.spyOn(document, 'createElement').mockReturnValueOnce(player)
  const entry = new VideoEntry(url, () => {})
  creating.mockRestore()
  onTestFinished(() => entry.destroy())

  // Left pending on purpose, since the player has no film yet.
  const first = entry.frameAt(0)
  await entry.frameAt(0, true)
  // The attribute goes round the empty `src` setter, so the film reaches the player only now.
  player.setAttribute('src', url)
  expect(await first).toBeInstanceOf(VideoFrame)
})
