import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { fontFile } from '../../../render/testing/font-fixture.ts'

interface Face {
  family: string
  style: string
  file?: Uint8Array<ArrayBuffer>
}

const page = new EventTarget()
let installed: Face[] | null = null
const readFiles: string[] = []

function listed({ family, style, file }: Face) {
  const read = () => {
    readFiles.push(`${family} ${style}`)
    return file ? Promise.resolve(new Blob([file])) : Promise.reject(new Error('No access'))
  }
  return { family, style, blob: vi.fn<() => Promise<Blob>>(read) }
}

/** As it is when the page has just started. */
async function start() {
  vi.resetModules()
  const [catalog, axes] = await Promise.all([import('./font-catalog.ts'), import('./font-axes.ts')])
  return { ...catalog, ...axes }
}

const weights = (min: number, max: number) => [{ tag: 'wght', min, initial: 400, max }]

beforeEach(() => {
  installed = null
  readFiles.length = 0
  vi.stubGlobal('window', page)
  vi.stubGlobal('queryLocalFonts', async () => {
    if (!installed) throw new Error('Not allowed')
    return installed.map(listed)
  })
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

describe('the catalogue of fonts', () => {
  it('offers the default families until the platform tells its fonts, which it is asked for with each press', async () => {
    const { loadFontCatalog, retryFontCatalogOnGesture } = await start()
    const early = await loadFontCatalog()
    expect([early.complete, early.families.length, early.styles.size]).toEqual([false, 8, 0])
    const found = vi.fn<() => void>()
    retryFontCatalogOnGesture(found)
    page.dispatchEvent(new Event('keydown'))
    await vi.waitFor(async () => expect(await loadFontCatalog()).not.toBe(early))
    expect(found).not.toHaveBeenCalled()
    installed = [
      { family: 'Zilla', style: 'Bold' },
      { family: 'Arial', style: 'Regular' },
      { family: 'Zilla', style: 'Regular' },
      { family: 'Zilla', style: 'Bold' },
    ]
    await vi.waitFor(() => {
      page.dispatchEvent(new Event('pointerdown'))
      expect(found).toHaveBeenCalledOnce()
    })
    const catalog = await loadFontCatalog()
    expect(catalog.families.slice(-2)).toEqual(['system-ui', 'Zilla'])
    expect(catalog.styles.get('Zilla')).toEqual(['Bold', 'Regular'])
    expect(await loadFontCatalog()).toBe(catalog)
  })
})

describe('the axes of a family', () => {
  it('span what its files have together, each read once', async () => {
    const instance = (min: number, max: number, name: string) =>
      fontFile({ axes: weights(min, max), names: [{ id: 1, text: name }] })
    installed = [
      { family: 'Mara', style: 'Light', file: instance(200, 500, 'Mara') },
      { family: 'Mara', style: 'Same', file: instance(1, 1000, 'Mara') },
      { family: 'Mara', style: 'Bold', file: instance(400, 800, 'Mara Bold') },
    ]
    const { loadFontCatalog, resolveFontAxes, cachedFontAxes } = await start()
    const catalog = await loadFontCatalog()
    expect(cachedFontAxes('Mara')).toBeUndefined()
    const [{ axes, conclusive }] = await Promise.all([
      resolveFontAxes(catalog, 'Mara'),
      resolveFontAxes(catalog, 'Mara'),
    ])
    expect([axes.map(({ min, max }) => [min, max]), conclusive]).toEqual([[[200, 800]], true])
    expect(readFiles).toHaveLength(3)
    expect(cachedFontAxes('Inter')).toMatchObject([{ tag: 'wght', min: 100, max: 900 }])
  })

  it('are looked for again only while no file could be read', async () => {
    vi.useFakeTimers()
    installed = [
      { family: 'Plain', style: 'Regular', file: fontFile({ names: [{ id: 1, text: 'Plain' }] }) },
      { family: 'Hidden', style: 'Regular' },
    ]
    const { loadFontCatalog, resolveFontAxes, watchFontAxes } = await start()
    const catalog = await loadFontCatalog()
    expect(await resolveFontAxes(catalog, 'Plain')).toEqual({ axes: [], conclusive: true })
    readFiles.length = 0
    await resolveFontAxes(catalog, 'Plain')
    expect(readFiles).toEqual([])

    const hidden = catalog.records.get('Hidden')![0]!
    watchFontAxes(catalog, 'Hidden')
    await vi.advanceTimersByTimeAsync(10_000)
    expect(hidden.blob).toHaveBeenCalledTimes(6)
    const stop = watchFontAxes(catalog, 'Hidden')
    await vi.advanceTimersByTimeAsync(10)
    stop()
    page.dispatchEvent(new Event('keydown'))
    await vi.advanceTimersByTimeAsync(10_000)
    expect(hidden.blob).toHaveBeenCalledTimes(7)
  })
})
