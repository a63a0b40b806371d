import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest'
import { nextTask } from '../../../base/cooperative-tasks.ts'
import { loadFontFamilyBytes } from './font-bytes.ts'
import { fontChanges, FONT_LOADER_PRIORITY, registerFontLoader, setFamilyAxes } from './font-registry.ts'
import { keepFacesDuring, pendingFaceAnswers, resolveInstancedFace, variableFontLoadStats } from './instanced-faces.ts'

const faces = new Set<FakeFace>()
let heldLoad: (() => void) | undefined

class FakeFace {
  readonly family: string
  readonly settings: string | undefined

  constructor(family: string, _source: unknown, { variationSettings }: { variationSettings?: string }) {
    this.family = family
    this.settings = variationSettings
  }

  load(): Promise<unknown> {
    if (this.settings === '"wght" 5') return Promise.reject(new Error('Unusable font'))
    if (this.settings !== '"wght" 995') return Promise.resolve(this)
    return new Promise((resolve) => (heldLoad = () => resolve(this)))
  }
}

beforeAll(() => {
  vi.stubGlobal('FontFace', FakeFace)
  vi.stubGlobal('fonts', faces)
})
afterAll(() => vi.unstubAllGlobals())

function variableFamily(name: string): string {
  setFamilyAxes(name, [{ tag: 'wght', name: 'Weight', min: 0, default: 400, max: 1000 }])
  const load = () => Promise.resolve(new ArrayBuffer(8))
  registerFontLoader(name, load, { priority: FONT_LOADER_PRIORITY.variableFile, continuous: true })
  return name
}

async function settled(stillLoading = 0): Promise<void> {
  do await nextTask()
  while (variableFontLoadStats().inFlight > stillLoading)
}

describe('the face of a variable font', () => {
  it('is the nearest one that is ready until the right one is', async () => {
    const family = variableFamily('Halde')
    const before = pendingFaceAnswers()
    expect(resolveInstancedFace(family, { wght: 300 })).toEqual({ family, exact: false, isPending: true })
    await settled()
    const light = resolveInstancedFace(family, { wght: 300 })
    expect([light.exact, [...faces].at(-1)?.settings]).toEqual([true, '"wght" 300'])
    expect(resolveInstancedFace(family, { wght: 900 })).toEqual({ ...light, exact: false, isPending: true })
    expect(pendingFaceAnswers()).toBe(before + 2)
    await settled()
    expect(resolveInstancedFace(family, { wght: 901 }).family).toBe(resolveInstancedFace(family, { wght: 900 }).family)
  })

  it("is made anew when the family's file is replaced", async () => {
    const family = variableFamily('Hasel')
    resolveInstancedFace(family, { wght: 300 })
    await settled()
    const earlier = resolveInstancedFace(family, { wght: 300 }).family
    const replacement = { priority: FONT_LOADER_PRIORITY.variableFile, continuous: true, isReplacement: true }
    registerFontLoader(family, () => Promise.resolve(new ArrayBuffer(6)), replacement)
    await loadFontFamilyBytes(family)
    expect(resolveInstancedFace(family, { wght: 300 }).isPending).toBe(true)
    await settled()
    expect([...faces].map((face) => face.family)).not.toContain(earlier)
  })

  it('is left alone when it can be loaded by no means', async () => {
    const family = variableFamily('Isar')
    await loadFontFamilyBytes(family)
    const before = fontChanges().all
    resolveInstancedFace(family, { wght: 5 })
    await settled()
    expect(fontChanges().all).toBeGreaterThan(before)
    expect(resolveInstancedFace(family, { wght: 5 })).toEqual({ family, exact: false, isPending: false })
    resolveInstancedFace('Nowhere', { wght: 5 })
    await settled()
    expect(resolveInstancedFace('Nowhere', { wght: 5 })).toEqual({ family: 'Nowhere', exact: false, isPending: false })
  })

  it('goes when 256 others were used since, even while it loads', async () => {
    const [held, ...families] = ['Juist', 'Kiel', 'Lahn'].map(variableFamily)
    resolveInstancedFace(held!, { wght: 995 })
    await settled(1)
    for (const family of families) {
      for (let wght = 10; wght < 760; wght += 5) resolveInstancedFace(family, { wght })
      await settled(1)
    }
    expect(variableFontLoadStats()).toMatchObject({ total: 256, ready: 256, inFlight: 1 })
    const isHeldKept = () => [...faces].some(({ settings }) => settings === '"wght" 995')
    expect(isHeldKept()).toBe(true)
    heldLoad!()
    await settled()
    expect([isHeldKept(), faces.size]).toEqual([false, 256])
    expect(resolveInstancedFace(families[0]!, { wght: 10 }).exact).toBe(false)
  })

  it('stays while a text is drawn that needs more of them', async () => {
    const families = ['Main', 'Neckar'].map(variableFamily)
    const isExact = () =>
      keepFacesDuring(() =>
        families.flatMap((family) =>
          Array.from({ length: 190 }, (_, step) => resolveInstancedFace(family, { wght: 5 * step + 10 }).exact),
        ),
      )
    isExact()
    await settled()
    expect(isExact().filter(Boolean)).toHaveLength(380)
  })
})
