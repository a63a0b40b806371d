import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { createMemoryKeyValueStore, replaceKeyValueStore } from '../../../base/key-value-store.ts'
import type { Asset } from '../../../document/records/document-types.ts'
import { mount, mouse, unmount } from '../../kit/testing/browser-input.ts'
import { getActiveComp } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import { getSelectionScope, setSelectionScope } from '../../state/selection-scope.ts'
import { revokeUnusedAssetUrls } from '../../../media/asset-store/asset-media.ts'
import { importImageSequence, importMediaFile } from '../../../media/import/import-media.ts'
import { createTestFilm, damageFrames, grayOf, grayOfFrame } from '../../../media/testing/test-film.ts'
import { footageFile } from '../../../media/testing/footage-files.ts'
import { FootageViewer } from './footage-viewer.tsx'

let restoreStore: () => void
const store = () => editorStore.getState()
const close = vi.fn<() => void>()
const timecode = () => document.querySelector('[role="toolbar"]')!.textContent!.split(' / ')[0]!.slice(-10)

beforeEach(async () => {
  await page.viewport(1000, 800)
  restoreStore = replaceKeyValueStore(createMemoryKeyValueStore())
  store().newProject()
  close.mockClear()
})
afterEach(() => {
  unmount()
  restoreStore()
  revokeUnusedAssetUrls(new Set())
})

async function view(asset: Asset | null) {
  store().addAsset(asset!)
  mount(<FootageViewer assetId={asset!.id} onClose={close} />)
  await expect.element(page.getByRole('toolbar')).toBeVisible()
}

const importFilm = async () =>
  importMediaFile(new File([await createTestFilm({ frames: 50 })], 'clip.webm', { type: 'video/webm' }))

describe('the footage viewer', () => {
  it('takes the part between two points into the composition, at its playhead', async () => {
    await view(await importFilm())
    store().setTime(1)
    setSelectionScope('files')
    await userEvent.keyboard('{PageDown}{Shift>}{PageDown}{/Shift}b{PageDown}{PageDown}n')
    expect(timecode()).toBe('0:00:00:13')
    // The end never comes before the start.
    await userEvent.keyboard('{Home}n{End}')
    expect(timecode()).toBe('0:00:02:00')
    await userEvent.keyboard('n')
    await page.getByRole('button', { name: 'Add to Composition' }).click()
    expect(close).toHaveBeenCalledOnce()
    // The next Delete means the new layer, not the footage.
    expect(getSelectionScope()).toBe('layers')
    const [layer] = getActiveComp(store().project)!.layers
    // 39 frames of the film last as long as nearly 47 of the composition.
    expect(layer).toMatchObject({ inPoint: 1, outPoint: expect.closeTo(1 + 47 / 30), type: 'video' })
    expect(layer!.props).toMatchObject({ video: { startTime: expect.closeTo(11 / 25) } })
    store().undo()
    expect(getActiveComp(store().project)!.layers).toEqual([])
  })

  it.each([
    ['a film', (index: number) => index / 25],
    ['an uneven film of a phone', (index: number) => index / 25 + (index % 2) * 0.012],
  ])('cuts %s at the frame that is seen, also after a click between two', async (_, startOf) => {
    const film = await createTestFilm({ frames: 48, fps: 250, startOf, codec: 'avc' })
    await view(await importMediaFile(new File([film], 'clip.mp4', { type: 'video/mp4' })))
    const strip = document.querySelector('[role="slider"]')!
    const { x, y, width } = strip.getBoundingClientRect()
    for (const frame of [10.3, 20.6, 31.2]) {
      await mouse.click({ x: x + (frame / 25 / Number(strip.ariaValueMax)) * width, y: y + 8 })
      await userEvent.keyboard('b')
      await page.getByRole('button', { name: 'Add to Composition' }).click()
      const { props } = getActiveComp(store().project)!.layers[0]!
      const inPoint = props.type === 'video' ? props.video.startTime : NaN
      const index = [...Array(48).keys()].findLastIndex((other) => startOf(other) <= inPoint + 0.001)
      expect(Math.abs(index - frame)).toBeLessThan(2)
      const gray = () => grayOf(document.querySelector('video')!)
      await expect.poll(gray).toSatisfy((seen: number) => Math.abs(seen - grayOfFrame(index)) < 8)
    }
  })

  it('keeps an exact point when the playhead is put beside it, and moves it by as much as its handle is dragged', async () => {
    await view(await importFilm())
    const strip = document.querySelector('[role="slider"]')!
    const { x, y, width } = strip.getBoundingClientRect()
    const placeOf = (frame: number) => ({ x: x + (frame / 50) * width, y: y + 8 })
    const inPoint = () => /in ([\d:]+)/.exec(strip.ariaValueText!)![1]
    await mouse.click(placeOf(20))
    await userEvent.keyboard('b{Home}')
    const beside = { ...placeOf(20), x: placeOf(20).x + 7 }
    await mouse.moveTo(beside)
    await mouse.press()
    await mouse.moveBy(1, 0)
    await mouse.release()
    expect([inPoint(), timecode()]).toEqual(['0:00:00:20', '0:00:00:20'])
    await mouse.moveTo(beside)
    await mouse.press()
    await mouse.moveBy(width / 5, 0)
    await mouse.release()
    expect([inPoint(), timecode()]).toEqual(['0:00:01:05', '0:00:01:05'])
  })

  it('plays from the one point to the other, and begins anew there', async () => {
    await view(await importFilm())
    const strip = document.querySelector('[role="slider"]')!
    await mouse.click(strip)
    await userEvent.keyboard('b')
    const inPoint = timecode()
    await userEvent.keyboard('{PageDown}{PageDown}{PageDown}{PageDown}{PageDown}n')
    const outPoint = timecode()
    const seen = new Set<string>()
    const observer = new MutationObserver(() => seen.add(timecode()))
    observer.observe(document.querySelector('[role="toolbar"]')!, { subtree: true, characterData: true })
    await userEvent.keyboard(' ')
    await vi.waitFor(() => expect(seen).toContain(outPoint))
    await expect.element(page.getByRole('button', { name: 'Play' })).toBeVisible()
    expect([...seen].toSorted()[0]! >= inPoint && timecode()).toBe(outPoint)
    observer.disconnect()
    await userEvent.keyboard('{Escape}')
    expect(close).toHaveBeenCalledOnce()
  })

  it.each(['prores-alpha.mov', 'animation-alpha-sound.mov'])('shows %s, which the browser can’t play', async (name) => {
    await view(await importMediaFile(await footageFile(name)))
    await expect.element(page.getByRole('img', { name: 'Preview of film' })).toBeVisible()
    const lowestBit = () => document.querySelector('canvas')!.getContext('2d')!.getImageData(8, 8, 1, 1).data[0]! > 128
    expect(lowestBit()).toBe(false)
    await userEvent.keyboard('{PageDown}')
    await expect.poll(lowestBit).toBe(true)
  })

  it('plays on where a film is damaged', async () => {
    const film = await damageFrames(await createTestFilm({ frames: 50 }), (index) => index === 25)
    await view(await importMediaFile(new File([film], 'clip.webm', { type: 'video/webm' })))
    await userEvent.keyboard(' ')
    await expect.poll(timecode).toBe('0:00:02:00')
    expect(document.querySelector('canvas[role="img"]')).not.toBeNull()
  })

  it('shows the frames of an image sequence', async () => {
    const frames = await Promise.all(
      [0, 1, 2, 3].map(async (index) => {
        const canvas = new OffscreenCanvas(8, 8)
        const context = canvas.getContext('2d')!
        context.fillStyle = `rgb(${grayOfFrame(index)} ${grayOfFrame(index)} ${grayOfFrame(index)})`
        context.fillRect(0, 0, 8, 8)
        return new File([await canvas.convertToBlob()], `${index}.png`, { type: 'image/png' })
      }),
    )
    await view(await importImageSequence(frames, 'walk', 10))
    const gray = () => grayOf(document.querySelector('canvas')!)
    await vi.waitFor(() => expect(gray()).toBe(grayOfFrame(0)))
    await userEvent.keyboard('{PageDown}{PageDown}')
    await vi.waitFor(() => expect(gray()).toBe(grayOfFrame(2)))
  })
})
