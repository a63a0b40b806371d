/*
 * Imports Photoshop and SVG files through the same functions as the editor, draws the result with
 * the render engine and compares the pixels with a flat import of the same file. Helpers build the
 * files in memory, answer the question that an import asks and read the drawn picture back.
 * Further tests cover undo, repeated imports, reimport of single layers, refused files and failing
 * storage. The tests share one editor store, one error dialog and one engine, so a new project and
 * an empty key-value store are put in place before each of them.
 */
import { writePsd, type Layer as PsdLayer, type Psd } from 'ag-psd'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { createMemoryKeyValueStore, keyValueStore, replaceKeyValueStore } from '../../base/key-value-store.ts'
import type { Composition } from '../../document/records/document-types.ts'
import { revokeUnusedAssetUrls } from '../../media/asset-store/asset-media.ts'
import type { PsdImportMode } from '../../media/psd/psd-types.ts'
import grayUrl from '../../media/psd/testing/grey-16-bit.psd?url'
import layersUrl from '../../media/psd/testing/layers.psd?url'
import { renderUntilComplete } from '../../preview/export/export-frames.ts'
import { passBench } from '../../render/testing/pass-bench.ts'
import { centered, scene, sharedEngine } from '../../render/testing/scene-bench.ts'
import { addDroppedFilesAt } from '../commands/drops/dropped-layers.ts'
import { PsdImportQueue } from '../commands/imports/import-psd.ts'
import { SvgQuestions } from '../commands/imports/import-svg.ts'
import { ErrorDialogStore } from '../services/feedback/error-dialog-store.ts'
import { changeDocumentWithoutUndo } from '../state/document-commit.ts'
import { getActiveComp } from '../state/document-lookups.ts'
import { editorStore } from '../state/editor-store.ts'
import { importFiles, reimport } from './project-import.ts'

type Paint = (context: OffscreenCanvasRenderingContext2D) => void

/**
 * The canvas of a built document unless a test gives another size. The boxes in the table of
 * documents are in its pixels.
 */
const SIZE = { width: 48, height: 32 }
/**
 * Reads the state at each call, so that a check after an await sees what the import has changed. A
 * project held in a variable stays as it was, which the undo tests use for comparison.
 */
const store = () => editorStore.getState()
const comp = () => getActiveComp(store().project)!
const shown = () => ErrorDialogStore.get().error
/**
 * Kept in reach of the tests because the last one makes its writes fail.
 */
let memory = createMemoryKeyValueStore()
let restoreStore: () => void

// The store is replaced before the project is made, so that whatever a test writes goes into
// memory of its own.
beforeEach(() => {
  memory = createMemoryKeyValueStore()
  restoreStore = replaceKeyValueStore(memory)
  store().newProject()
})
afterEach(() => {
  // Messages queue up and a dismissal reveals the next one, hence the loop. One that stayed would
  // be taken for the message of the following test.
  while (shown()) ErrorDialogStore.dismiss()
  restoreStore()
  revokeUnusedAssetUrls(new Set())
})

/**
 * The import cannot finish until its question is answered, so the promise is held, the question
 * awaited and answered, and the promise awaited last. Awaiting it first would hang. Another start
 * lets a test bring the file in by a different route.
 */
async function importPsd(file: File, mode: PsdImportMode | null, start = () => importFiles([file])) {
  const run = start()
  await vi.waitFor(() => expect(PsdImportQueue.get().pending).toHaveLength(1))
  PsdImportQueue.answer(mode)
  await run
}

/**
 * Here importFiles ends while the question is still open, and the import goes on after the answer.
 * So this waits for an error or a first asset. In a project that already has an asset the wait
 * ends at once, and the caller has to wait for the outcome itself.
 */
async function importSvg(text: string, mode: 'layered' | 'flat') {
  await importFiles([new File([text], 'Poster.svg', { type: 'image/svg+xml' })])
  expect(SvgQuestions.get().pending).toHaveLength(1)
  SvgQuestions.answer(mode)
  await vi.waitFor(() => expect(shown() ?? store().project.assets[0]).toBeDefined())
}

/**
 * Renders the composition at time 0 in its own size and returns four channel values per pixel,
 * with 1 as full strength. Compositions and assets come from the current project, so a nested
 * composition or an image must still be there.
 */
async function draw(drawn: Composition) {
  const { compositions, assets } = store().project
  const { width, height } = drawn
  const surface = passBench().target(width, height)
  const job = { comp: drawn, compositions, assets, time: 0, target: { fbo: surface.fbo, width, height } }
  await renderUntilComplete(sharedEngine(passBench().gl), { ...job, signal: new AbortController().signal }, 30_000)
  // The pixels have to be read before the surface is deleted.
  const { data } = passBench().read(surface)
  surface.delete()
  // Two empty pictures are alike too.
  expect(Math.max(...data)).toBe(1)
  return data
}

/** The newest asset, which is the flat picture. */
function drawFlat() {
  const { id, width = 0, height = 0 } = store().project.assets.at(-1)!
  // The scene has exactly the size of the asset, so the centred picture fills it without being
  // scaled.
  return draw(scene(width, height, [centered('image', { width, height }, { assetId: id })]))
}

/** Of 255. */
const largestDifference = (a: ArrayLike<number>, b: ArrayLike<number>) =>
  Array.from(a).reduce((most, value, index) => Math.max(most, 255 * Math.abs(value - b[index]!)), 0)

/**
 * Starts from an empty canvas, so what the paint does not touch stays transparent. The result has
 * 8 bits per channel.
 */
function pixels(paint: Paint, { width, height } = SIZE): ImageData {
  const context = new OffscreenCanvas(width, height).getContext('2d', { willReadFrequently: true })!
  paint(context)
  return context.getImageData(0, 0, width, height)
}

type Box = readonly [x: number, y: number, width: number, height: number]

const fill =
  (color: string, box: Box, operation: GlobalCompositeOperation = 'source-over'): Paint =>
  (context) => {
    // Both properties are set on each call because several paints share one context. Otherwise a
    // multiply would carry over into the next fill.
    Object.assign(context, { fillStyle: color, globalCompositeOperation: operation })
    context.fillRect(...box)
  }

/**
 * A layer in a PSD holds just the pixels of its own rectangle. The colour is therefore painted
 * from 0, 0 on a canvas as large as the box, while left and top say where it lies in the document.
 */
function patch(color: string, [left, top, width, height]: Box) {
  return { left, top, imageData: pixels(fill(color, [0, 0, width, height]), { width, height }) }
}

/**
 * The size comes first so that a document can override it. Messages about such a file name
 * Cover.psd.
 */
const psdFile = (psd: Partial<Psd>) => new File([writePsd({ ...SIZE, ...psd })], 'Cover.psd')
/**
 * The name matters: the imported composition is called Scene after it, which later tests look for.
 */
const fetchFile = async (url: string) => new File([await (await fetch(url)).blob()], 'Scene.psd')
const WHOLE: Box = [0, 0, 48, 32]
/**
 * Reaches from 8 to 29 across and from 6 to 21 down. The odd sides put its centre at 18.5, 13.5,
 * so rounding a position to whole pixels would show up as a shift.
 */
const BOX: Box = [8, 6, 21, 15]
const BACK = '#4080c0'
/**
 * The mask shows everything through its default of 255, except for the black patch from 12 to 18
 * across and 8 to 13 down.
 */
const hole = { ...patch('black', [12, 8, 6, 5]), defaultColor: 255 }
/**
 * The const assertion keeps the unit a literal type instead of any string.
 */
const pixelsOf = (value: number) => ({ units: 'Pixels', value }) as const
/**
 * The angle says where the light comes from. At 90 a drop shadow with distance 5 falls straight
 * down, so the box that starts at 6 has its shadow at 11. At 180 an inner shadow with distance 3
 * covers the three leftmost columns.
 */
const shadow = {
  enabled: true,
  color: { r: 0, g: 0, b: 0 },
  opacity: 1,
  blendMode: 'normal',
  angle: 180,
  useGlobalLight: false,
} as const

function outline([x, y, w, h]: Box) {
  const corners = [
    [x, y],
    [x + w, y],
    [x + w, y + h],
    [x, y + h],
  ]
  // A knot holds the handle before it, its anchor and the handle after it, two numbers each. With
  // all three on the corner the sides are straight lines.
  const knots = corners.map((corner) => ({ linked: false, points: [...corner, ...corner, ...corner] }))
  return { open: false, fillRule: 'even-odd' as const, knots }
}

/** Layers above a plain ground, and what a canvas paints on that ground to look the same. */
const DOCUMENTS: Record<string, [PsdLayer[], Paint[]]> = {
  'opacity, fill and a hidden layer': [
    [
      { ...patch('red', BOX), opacity: 0.8, fillOpacity: 0.5 },
      { ...patch('lime', WHOLE), hidden: true },
    ],
    [fill('#ff000066', BOX)],
  ],
  'a raster mask': [[{ ...patch('red', BOX), mask: hole }], [fill('red', BOX), fill(BACK, [12, 8, 6, 5])]],
  'a vector mask with a hole': [
    [
      {
        ...patch('red', WHOLE),
        vectorMask: { paths: [{ ...outline(BOX), operation: 'combine' }, outline([12, 8, 6, 5])] },
      },
    ],
    [fill('red', BOX), fill(BACK, [12, 8, 6, 5])],
  ],
  'a clipped layer': [
    [patch('red', BOX), { ...patch('lime', [20, 2, 25, 10]), clipping: true }],
    [fill('red', BOX), fill('lime', [20, 6, 9, 6])],
  ],
  'paint clipped to a translucent shape': [
    [patch('#ffffff80', BOX), { ...patch('black', WHOLE), clipping: true }],
    [fill('#00000080', BOX)],
  ],
  'paint clipped to a multiplied shape with a shadow': [
    [
      {
        ...patch('white', BOX),
        blendMode: 'multiply',
        effects: { dropShadow: [{ ...shadow, angle: 90, distance: pixelsOf(5) }] },
      },
      { ...patch('lime', WHOLE), clipping: true },
    ],
    [fill('black', [8, 21, 21, 5]), fill('lime', BOX, 'multiply')],
  ],
  'paint clipped to a translucent group': [
    [
      { opacity: 0.5, children: [patch('red', BOX)] },
      { ...patch('lime', WHOLE), clipping: true },
    ],
    [fill('#00ff0080', BOX)],
  ],
  'the shadow of a masked group': [
    [
      {
        children: [patch('red', WHOLE)],
        mask: { ...patch('white', BOX), defaultColor: 0 },
        effects: { dropShadow: [{ ...shadow, angle: 90, distance: pixelsOf(5) }] },
      },
    ],
    [fill('black', [8, 11, 21, 15]), fill('red', BOX)],
  ],
  'a clipped adjustment': [
    [patch('red', BOX), { adjustment: { type: 'invert' }, clipping: true }],
    [fill('cyan', BOX)],
  ],
  'a layer clipped to a masked group': [
    [
      { mask: hole, children: [patch('red', BOX)] },
      { ...patch('lime', WHOLE), clipping: true },
    ],
    [fill('lime', BOX), fill(BACK, [12, 8, 6, 5])],
  ],
  'a pass-through group': [
    [{ blendMode: 'pass through', children: [{ ...patch('#ff8000', BOX), blendMode: 'multiply' }] }],
    [fill('#ff8000', BOX, 'multiply')],
  ],
  'an adjustment in a pass-through group': [
    [{ blendMode: 'pass through', children: [{ adjustment: { type: 'invert' } }] }],
    [fill('white', WHOLE, 'difference')],
  ],
  'an isolated group': [
    [{ blendMode: 'normal', children: [{ ...patch('#ff8000', BOX), blendMode: 'multiply' }] }],
    [fill('#ff8000', BOX)],
  ],
  'a masked adjustment': [
    [{ adjustment: { type: 'invert' }, mask: { ...patch('white', BOX), defaultColor: 0 } }],
    [fill('white', BOX, 'difference')],
  ],
  'levels of one channel': [
    [
      {
        adjustment: {
          type: 'levels',
          channels: [255, 0].map((highlightOutput) => ({
            shadowInput: 0,
            highlightInput: 255,
            shadowOutput: 0,
            highlightOutput,
            midtoneInput: 1,
          })),
        },
      },
    ],
    [fill('#0080c0', WHOLE)],
  ],
  'a curve': [
    [{ adjustment: { type: 'curves', channels: [[255, 0].map((input) => ({ input, output: 255 - input }))] } }],
    [fill('white', WHOLE, 'difference')],
  ],
  'a half colour overlay': [
    [
      {
        ...patch('red', BOX),
        effects: { solidFill: [{ enabled: true, color: { r: 0, g: 0, b: 255 }, opacity: 0.5 }] },
      },
    ],
    [fill('#800080', BOX)],
  ],
  'an opaque colour overlay': [
    [{ ...patch('red', BOX), effects: { solidFill: [{ enabled: true, color: { r: 0, g: 0, b: 255 }, opacity: 1 }] } }],
    [fill('blue', BOX)],
  ],
  shadows: [
    [
      {
        ...patch('red', BOX),
        effects: {
          dropShadow: [{ ...shadow, angle: 90, distance: pixelsOf(5) }],
          innerShadow: [{ ...shadow, color: { r: 0, g: 0, b: 255 }, blendMode: 'screen', distance: pixelsOf(3) }],
        },
      },
    ],
    [fill('black', [8, 11, 21, 15]), fill('red', BOX), fill('magenta', [8, 6, 3, 15])],
  ],
}

describe('a Photoshop document', () => {
  // The paints give the expected picture. In the first case opacity 0.8 times fill opacity 0.5
  // makes 0.4, which is 102 of 255, the 66 at the end of the colour.
  it.each(Object.entries(DOCUMENTS))('with %s looks as it did', async (_name, [layers, paints]) => {
    const imageData = pixels((context) => [fill(BACK, WHOLE), ...paints].forEach((paint) => paint(context)))
    // The document carries its saved picture next to its layers. The full import rebuilds the look
    // from the layers and the flattened one takes the picture, so the two can be compared.
    const file = psdFile({ imageData, children: [patch(BACK, WHOLE), ...layers] })
    await importPsd(file, 'full')
    const layered = await draw(comp())
    await importPsd(file, 'flattened')
    // Leaves room for rounding to 8 bits. Half of a blue overlay on red is 127.5 in both channels,
    // while the canvas colour #800080 has 128.
    expect(largestDifference(layered, await drawFlat())).toBeLessThan(2.5)
  })

  // Both files are from ImageMagick.
  it('that another program wrote looks like its saved picture, and is one undo step', async () => {
    const before = store().project
    const file = await fetchFile(layersUrl)
    await importPsd(file, 'full')
    // Checks the order as well as the names. The hidden layer has to come in too, but stay hidden,
    // since the picture drawn next is compared with the saved one.
    expect(comp().layers).toMatchObject([
      { name: 'Photoshop Reference', visible: false, locked: true },
      { name: 'Tint' },
      { name: 'Sun' },
      { name: 'Sky' },
    ])
    const layered = await draw(comp())
    // The same file once more must add nothing. One undo after both imports then leads back to the
    // start, which it would not if the second had made a composition or an undo step.
    await importPsd(file, 'full')
    store().undo()
    expect(store().project).toMatchObject({ compositions: before.compositions, assets: [] })
    await importPsd(file, 'flattened')
    expect(largestDifference(layered, await drawFlat())).toBeLessThan(2.5)
  })

  it('in 16-bit grey comes in with a note', async () => {
    const file = await fetchFile(grayUrl)
    await importPsd(file, 'full')
    // An import that succeeds can leave a note, shown in the same dialog as errors. It is read
    // before the second import, which may add one of its own.
    expect(shown()?.message).toContain('16-bit channels were converted')
    const layered = await draw(comp())
    await importPsd(file, 'flattened')
    expect(largestDifference(layered, await drawFlat())).toBeLessThan(2.5)
  })

  it('has its notes read before those of the next, and before what failed', async () => {
    const bytes = await (await fetchFile(grayUrl)).bytes()
    // The extra byte makes the content of the second document differ from the first, as the same
    // content again would bring in nothing. The empty picture is there to fail.
    const files = [new File([bytes], 'One.psd'), new File([bytes, 'x'], 'Two.psd'), new File([], 'empty.png')]
    const run = importFiles(files)
    // Both questions have to be waiting before the answers are given. Each answer settles one of
    // them.
    await vi.waitFor(() => expect(PsdImportQueue.get().pending).toHaveLength(2))
    PsdImportQueue.answer('full')
    PsdImportQueue.answer('full')
    await run
    const subjects = []
    // Goes through the queue by dismissing message after message and notes the first file name in
    // each, so the list shows the order in which a user would read them.
    for (; shown(); ErrorDialogStore.dismiss()) subjects.push(shown()!.message.match(/\w+\.(psd|png)/)![0])
    expect(subjects).toEqual(['One.psd', 'Two.psd', 'empty.png'])
  })

  // Makes groups inside one another, the innermost empty: nest(2) is a group that holds a group
  // without children.
  const nest = (depth: number): PsdLayer[] => (depth > 0 ? [{ children: nest(depth - 1) }] : [])
  it.each([
    ['too many layers', Array.from({ length: 2001 }, () => ({}))],
    ['too many nested groups', nest(65)],
  ])('with %s is refused', async (message, children) => {
    // The question is asked even for a document that is refused afterwards, so the helper works
    // here too.
    await importPsd(psdFile({ children }), 'full')
    expect(shown()?.message).toContain(message)
  })

  it('says what basic layers leave out', async () => {
    // Puts the layers of all cases above into one document, so a new case there can change the
    // counts expected here.
    const children = Object.values(DOCUMENTS).flatMap(([layers]) => layers)
    await importPsd(psdFile({ children }), 'basic')
    // Adjustment layers count once, as what they are. Six layers are clipped and five have a mask,
    // but one of each is an adjustment, which leaves 5 and 4. The layer with both a drop and an
    // inner shadow counts as one layer style.
    expect(shown()?.message).toContain(
      'skipped 5 layer styles, 5 adjustment layers, 4 masks, 5 clipping relationships.',
    )
    expect(comp().layers.flatMap(({ effects }) => effects)).toEqual([])
  })

  it('gives a layer the one of that name in a larger version, and looks the same', async () => {
    // The box is in pixels of the file, not scaled with it, so that a test can give the larger
    // version a layer of odd width.
    const version = (scale: number, [x, y, width, height]: Box) => {
      const size = { width: scale * SIZE.width, height: scale * SIZE.height }
      const ground = patch(BACK, [0, 0, size.width, size.height])
      const children = [
        { ...ground, name: 'Ground' },
        { ...patch('red', [x, y, width, height]), name: 'Heart' },
      ]
      return psdFile({ ...size, imageData: pixels(fill(BACK, [0, 0, size.width, size.height]), size), children })
    }
    await importPsd(version(1, BOX), 'full')
    // Looked up each time because a reimport changes the record of the asset.
    const heart = () => store().project.assets.find(({ name }) => name === 'Heart')!
    // In pixels of the composition.
    const redArea = async () => {
      // The asset keeps its id through a reimport, so the engine has to let go of the media it
      // holds under that id before the new ones can be seen.
      sharedEngine(passBench().gl).evictMedia(heart().id)
      const data = await draw(comp())
      const ground = data[0]!
      // Looks at the red channel alone. The corner pixel gives the ground as 0 and full red counts
      // as 1, so an edge that covers half a pixel adds 0.5 and the sum is an area. The corner must
      // stay free of the heart.
      return data.reduce((sum, value, index) => sum + (index % 4 === 0 ? (value - ground) / (1 - ground) : 0), 0)
    }
    expect(await redArea()).toBeCloseTo(21 * 15)
    // Its last column is empty now that there are finer ones.
    await reimport(heart().id, [version(2, [16, 12, 41, 30])])
    // The layer in the file is 41 wide, but the asset becomes 42 by 30, twice the former 21 by 15.
    // Its proportions stay, so the layer in the composition is not stretched.
    expect(heart()).toMatchObject({ width: 42, height: 30 })
    // 41 columns at double scale are 20.5 of the composition. The 0 allows a difference of less
    // than half a pixel of area, where the default allows less than 0.005.
    expect(await redArea()).toBeCloseTo(20.5 * 15, 0)
    await reimport(heart().id, [version(1, BOX)])
    expect(await redArea()).toBeCloseTo(21 * 15)
  })

  it('gives a layer the one of that name where it lies in another version, and refuses one without it', async () => {
    // Unlike in the test before, the box is in pixels of the composition and is scaled along with
    // the page.
    const version = (name: string, box: Box, scale = 1) => {
      const scaled = ([x, y, w, h]: Box): Box => [x * scale, y * scale, w * scale, h * scale]
      const whole = scaled(WHOLE)
      const size = { width: scale * SIZE.width, height: scale * SIZE.height }
      const children = [
        { ...patch(BACK, whole), name: 'Ground' },
        { ...patch('red', scaled(box)), name },
      ]
      return psdFile({ ...size, imageData: pixels(fill(BACK, whole), size), children })
    }
    // The boxes differ in place, in size and in both. The last is the first again, to show that
    // nothing adds up over the steps.
    const boxes: Box[] = [BOX, [20, 12, 21, 15], [8, 2, 21, 19], [0, 0, 5, 4], BOX]
    const expected = []
    // Takes the expected pictures from fresh imports, each in a new project, so that a reimport
    // has to look just as if that version had been the first.
    for (const box of boxes) {
      await importPsd(version('Heart', box), 'full')
      expected.push(await draw(comp()))
      store().newProject()
    }
    await importPsd(version('Heart', BOX), 'full')
    // Takes the composition to the top level, because a reimport has to work wherever the user has
    // filed it.
    store().moveItemsToFolder([comp().id], null)
    const { id } = store().project.assets.find(({ name }) => name === 'Heart')!
    // As in projects from before places were noted: known again once a version has the layer where it is shown.
    changeDocumentWithoutUndo(
      ({ project: { assets } }) => delete assets.find((asset) => asset.id === id)!.placeInDocument,
    )
    // Without a noted place the first reimport puts the second box where the first is shown, so it
    // looks like version 0. The next one has the layer at that very place, which makes the place
    // known again. From then on the second box appears where it lies in its file.
    for (const [index, shownAs] of [1, 0, 1].entries()) {
      await reimport(id, [version('Heart', boxes[shownAs]!)])
      sharedEngine(passBench().gl).evictMedia(id)
      const looks = index === 0 ? 0 : shownAs
      // Both pictures come from the same engine and the same kind of import, so the limit can be
      // far tighter than against a canvas.
      expect(largestDifference(await draw(comp()), expected[looks]!)).toBeLessThan(0.01)
    }
    // Goes through the five boxes twice, changing to double scale and back on the way. The
    // expected pictures stay the same because the scale of a file must not show in the
    // composition.
    for (const [step, scale] of [1, 1, 1, 1, 1, 2, 2, 2, 2, 1].entries()) {
      const index = step % boxes.length
      await reimport(id, [version('Heart', boxes[index]!, scale)])
      sharedEngine(passBench().gl).evictMedia(id)
      expect(largestDifference(await draw(comp()), expected[index]!)).toBeLessThan(0.01)
    }
    const { project } = store()
    await reimport(id, [version('Red Heart', BOX)])
    expect(shown()?.message).toMatch(/^Cover.psd has no layer “Heart”\. .*: “Red Heart”\.$/)
    // Being the same object means that the refusal has changed nothing in the project, not even by
    // an equal copy.
    expect(store().project).toBe(project)
    // The layer is found by the current name of the asset, so renaming it makes the refused
    // version fit.
    store().renameAsset(id, 'Red Heart')
    await reimport(id, [version('Red Heart', BOX)])
    expect(await draw(comp())).toEqual(expected[0])
  })

  it('leaves other documents whole that its composition shows', async () => {
    // The layer has the same name as the file, so the asset of the whole document and the layer
    // could be mistaken for each other.
    const children = [{ ...patch('red', BOX), name: 'Cover' }]
    const file = psdFile({ imageData: pixels(fill(BACK, WHOLE), SIZE), children })
    await importPsd(file, 'flattened')
    const { id } = store().project.assets[0]!
    await importPsd(file, 'full')
    // Makes the layers of the composition show the flat picture, as if the user had swapped it in.
    // The composition alone then no longer tells that this asset is a whole document.
    store().updateCompById(comp().id, ({ layers }) => {
      for (const { props } of layers) if (props.type === 'image') props.image.assetId = id
    })
    await reimport(id, [file])
    // Still 48 by 32. Taken for the layer of that name it would have become 21 by 15.
    expect(store().project.assets.find((asset) => asset.id === id)).toMatchObject(SIZE)
  })

  it('tells layers of the same name apart by their size, also when the composition has got another one', async () => {
    const children = [
      { ...patch('red', [0, 0, 12, 8]), name: 'Heart' },
      { ...patch('blue', [0, 0, 24, 16]), name: 'Heart' },
    ]
    const file = psdFile({ ...SIZE, imageData: pixels(fill(BACK, [0, 0, SIZE.width, SIZE.height]), SIZE), children })
    await importPsd(file, 'full')
    // Makes the composition 30 wide, while the file stays at 48. A scale guessed from these two
    // would be 1.6 and turn the width 12 into 19.2, which is nearer to 24, so the small heart
    // would get the picture of the large one.
    store().updateCompById(comp().id, (changed) => void (changed.width = SIZE.width / 1.6))
    const hearts = () => store().project.assets.filter(({ name }) => name === 'Heart')
    // The list is read once before the loop, so both ids are those from the import, whatever the
    // first reimport does to the records.
    for (const { id } of hearts()) await reimport(id, [file])
    expect(hearts()).toMatchObject([{ width: 12 }, { width: 24 }])
  })

  it.each([
    ['is not opened over the composition in which the user has gone on', 'keydown', 'n'],
    ['is not opened over the composition that gets other files meanwhile', 'drop', ''],
    ['is opened also after a look at another program', 'keydown', 'Alt'],
  ])('%s', async (_, type, key) => {
    // Noted before the import starts, as the check at the end is whether this composition is still
    // the open one.
    const { activeCompId } = store().project
    const run = importFiles([await fetchFile(layersUrl)])
    await vi.waitFor(() => expect(PsdImportQueue.get().pending).toHaveLength(1))
    // Bubbling lets listeners further up than the body hear the event. The drag event has no use
    // for the key and ignores it.
    const event = { key, bubbles: true }
    document.body.dispatchEvent(type === 'drop' ? new DragEvent(type, event) : new KeyboardEvent(type, event))
    PsdImportQueue.answer('full')
    await run
    expect(store().project.compositions.map(({ name }) => name)).toContain('Scene')
    // The import itself goes through in each case, and what differs is whether its composition
    // gets opened. Alt alone, as pressed to switch windows, does not count as going on with the
    // work.
    expect(store().project.activeCompId === activeCompId).toBe(key !== 'Alt')
  })

  it('dropped on the timeline becomes a layer of the open composition, in one undo step', async () => {
    const before = store().project
    const file = await fetchFile(layersUrl)
    await importPsd(file, 'full', () => addDroppedFilesAt(Promise.resolve([file]), 0))
    // The open composition stays the same one and gets a single layer, which shows the imported
    // composition as a whole.
    expect(comp()).toMatchObject({ id: before.activeCompId, layers: [{ type: 'precomp', name: 'Scene' }] })
    store().undo()
    // The very object from before is back, so one undo has taken away both the import and the
    // layer.
    expect(store().project).toBe(before)
  })

  // Returns a copy with one byte replaced. Positions count from 0 and lie in the header of the
  // file, and the message in each row says what the change breaks.
  const withByte = (at: number, value: number) => (bytes: Uint8Array<ArrayBuffer>) => bytes.with(at, value)
  // The modes read different parts, so each is cut where it will notice. The saved picture comes
  // last in a PSD, which is why losing the final 200 bytes stops the flattened import.
  it.each([
    ['not a valid Photoshop PSD', 'full', (bytes: Uint8Array<ArrayBuffer>) => bytes.slice(0, 20)],
    ['PSB large documents', 'full', withByte(5, 2)],
    ['The Photoshop canvas is too large', 'basic', withByte(20, 0x41)],
    ['8-, 16-, or 32-bit', 'full', withByte(23, 1)],
    ['color mode is not supported', 'flattened', withByte(25, 4)],
    ['damaged or cut off', 'full', (bytes: Uint8Array<ArrayBuffer>) => bytes.slice(0, 600)],
    ['damaged or cut off', 'basic', (bytes: Uint8Array<ArrayBuffer>) => bytes.slice(0, 1500)],
    ['damaged or cut off', 'flattened', (bytes: Uint8Array<ArrayBuffer>) => bytes.slice(0, -200)],
  ] as const)('is refused: %s (%s)', async (message, mode, spoil) => {
    const before = store().project
    // The question comes up for damaged files as well. The refusal follows after the answer.
    await importPsd(new File([spoil(await (await fetchFile(layersUrl)).bytes())], 'Bad.psd'), mode)
    expect(shown()).toMatchObject({ title: 'Could not import PSD', message: expect.stringContaining(message) })
    expect(store().project).toBe(before)
  })
})

/**
 * Declares both namespaces, as some of the bodies refer to shapes with xlink:href. Size and view
 * box are left to the attributes.
 */
const svg = (attributes: string, body: string) =>
  `<svg xmlns="http://www.w3.org/2000/svg" xmlns:xlink="http://www.w3.org/1999/xlink" ${attributes}>${body}</svg>`
/**
 * The two rectangles overlap from 20 to 40 across and 10 to 30 down, so a wrong order of the
 * layers would show.
 */
const SHAPES = '<rect width="40" height="30" fill="#28c"/><rect x="20" y="10" width="40" height="30" fill="#fa0"/>'

/**
 * In most of these a layer depends on something outside itself, such as a gradient in another
 * group, a fill set on the root or a selector that counts neighbours. In the last, 128 units go
 * into 96 by 64 pixels: the scale is 0.5, and the 64 pixels of width are centred with 16 on either
 * side.
 */
const DRAWINGS = {
  'classes and a reference into another layer': svg(
    'x="5px" viewBox="0 0 96 64"',
    `<style><![CDATA[ .a { opacity: .5; mix-blend-mode: multiply; fill: url(#g) } g > .b { fill: #0c0 } ]]></style>
    <g><linearGradient id="g"><stop stop-color="red"/><stop offset="1" stop-color="blue"/></linearGradient>
      <rect id="r" class="b" width="50%" height="50%"/></g>
    <g><rect class="a" x="30" y="20" width="50" height="30" style="opacity: 1"/></g>
    <rect class="a" x="4" y="20" width="20" height="40"/><use xlink:href="#r" x="70" y="40"/>`,
  ),
  'thick strokes, a shadow and what the root passes on': svg(
    'width="96" height="64" fill="none" style="background: #eee"',
    `<g transform="translate(4 2)"><path d="M10 20H60" stroke="red" stroke-width="16"/>
      <rect x="50" y="30" width="16" height="10" fill="blue" filter="url(#f)"/><rect width="30" height="60" stroke="green" stroke-width="4"/></g>
    <filter id="f" x="-1" y="-1" width="4" height="4"><feDropShadow dx="12" dy="8" stdDeviation="2"/></filter>`,
  ),
  // As drawing programs write it that keep a copy in a format of their own.
  'a switch, and styles that look at neighbours from within another layer': svg(
    'viewBox="0 0 96 64"',
    `<switch><foreignObject requiredExtensions="https://example.org/own" width="9" height="9"/><g>
      <g fill="#06c"><style>rect:nth-of-type(2) { fill: red } #r + use { opacity: .5 } use ~ .c { fill: url(#p) }</style>
        <pattern id="p" width="8" height="8" patternUnits="userSpaceOnUse"><circle r="6"/></pattern>
        <rect width="20" height="20"/></g>
      <rect id="r" class="c" width="20" height="20" x="40"/><rect width="10" height="10" x="24"/>
      <use xlink:href="#r" x="20" y="30"/><path class="c" d="M4 30h40v30h-40z"/></g></switch>`,
  ),
  'a view box of other proportions': svg('width="1in" height="64" viewBox="-10 -12 128 128"', SHAPES),
}

describe('a drawing', () => {
  it.each(Object.entries(DRAWINGS))('with %s looks as it does flat, and is one undo step', async (_name, text) => {
    await importSvg(text, 'layered')
    // Draws a copy with a transparent background, so that the layers alone are compared and not
    // the colour behind them.
    const layered = await draw({ ...comp(), bgColor: { r: 0, g: 0, b: 0, a: 0 } })
    // Besides checking that one step is enough, this empties the assets. The wait in importSvg
    // needs that to notice when the flat picture has arrived.
    store().undo()
    expect(store().project).toMatchObject({ compositions: [{ name: 'Comp 1' }], assets: [] })
    await importSvg(text, 'flat')
    // Edges and blurs are drawn on another grid.
    expect(largestDifference(layered, await drawFlat())).toBeLessThan(10)
  })

  it.each([
    ['flat', 'layered'],
    ['layered', 'flat'],
  ] as const)('that came in %s can be imported %s as well, but nothing comes in twice', async (first, second) => {
    const text = svg('viewBox="0 0 96 64"', SHAPES)
    await importSvg(text, first)
    await importSvg(text, first)
    // The question still comes up at the third import, because one of the two ways is left.
    // Importing again the way it came in before must add nothing.
    await importSvg(text, second)
    const flat = () => store().project.assets.filter(({ importKey }) => importKey)
    // Has to wait here, since importSvg returns at once when the project already has an asset. The
    // array also checks the count: one flat picture, although one of the ways was chosen twice.
    await vi.waitFor(() => expect([comp().name, flat()]).toMatchObject(['Poster', [{ name: 'Poster' }]]))
    const { project } = store()
    await importFiles([new File([text], 'Poster.svg', { type: 'image/svg+xml' })])
    // Once the drawing is in both ways there is nothing left to choose, so it is not asked about
    // and the project stays the same object.
    expect(SvgQuestions.get().pending).toEqual([])
    expect(store().project).toBe(project)
  })

  it('gives a layer the one of that name in another version, where it lies there', async () => {
    // The scale changes the size of the file but not its view box, so sun and page are given in
    // the same units throughout.
    const version = (scale: number, sun: string, page = 96) =>
      svg(
        `width="${page * scale}" height="${64 * scale}" viewBox="0 0 ${page} 64"`,
        `<rect id="Ground" width="96" height="64" fill="#28c"/><circle id="Sun" fill="#fa0" ${sun}/>`,
      )
    const suns = [
      { scale: 1, sun: 'cx="30" cy="30" r="22"' },
      { scale: 2, sun: 'cx="62" cy="40" r="12"' },
      { scale: 1, sun: 'cx="30" cy="30" r="10"' },
      // The page got wider, as by another letter.
      { scale: 2, sun: 'cx="34" cy="30" r="10"', page: 132 },
      { scale: 1, sun: 'cx="30" cy="34" r="12"', page: 110 },
    ]
    const expected = []
    // Leaves out the page width, so the expected pictures are all 96 by 64. The composition keeps
    // that size, and a wider page must neither shrink nor move the sun in it.
    for (const { sun } of suns) {
      await importSvg(version(1, sun), 'flat')
      expected.push(await drawFlat())
      store().newProject()
    }
    // Starts from the third sun, so the very first reimport already changes both the size and the
    // picture.
    await importSvg(version(1, suns[2]!.sun), 'layered')
    const { id } = store().project.assets.find(({ name }) => name === 'Sun')!
    // Takes the asset out of the folder of its layers, which must not keep a reimport from finding
    // its place.
    store().moveItemsToFolder([id], null)
    for (const [index, { scale, sun, page }] of suns.entries()) {
      // The file name differs from that of the import, since it is the name of the layer that has
      // to match.
      await reimport(id, [new File([version(scale, sun, page)], 'Poster 2.svg', { type: 'image/svg+xml' })])
      sharedEngine(passBench().gl).evictMedia(id)
      expect(largestDifference(await draw(comp()), expected[index]!)).toBeLessThan(10)
    }
    const { project } = store()
    // The first match is the id of the circle, so the drawing stays the same but for the name of
    // that layer.
    const renamed = version(1, suns[0]!.sun).replace('Sun', 'Evening Sun')
    await reimport(id, [new File([renamed], 'Poster 3.svg', { type: 'image/svg+xml' })])
    expect(shown()?.message).toContain('Poster 3.svg has no layer “Sun”.')
    expect(store().project).toBe(project)
  })

  it('keeps the names, order and places of the layers that show, and runs nothing', async () => {
    // Of the four elements the second lies outside the page and the third is not displayed. The
    // image has no opacity, but still counts as a layer that is there.
    const body = `<g id="Layer_x5F_1"><rect x="10" y="20" width="8" height="6"/></g><rect x="900" width="5" height="5"/>
      <g display="none">${SHAPES}</g><image href="x:" onerror="top.hasRun = true" width="4" height="4" opacity="0"/>`
    await importSvg(svg('viewBox="0 0 96 64" onload="top.hasRun = true"', body), 'layered')
    // The topmost layer comes first. One without a name is numbered by its place in the drawing,
    // so the image is 4 although two before it are left out. An escaped underscore in an id is
    // read as a space, and the position is the centre of the rectangle: 10 + 8 / 2 = 14 and 20 + 6
    // / 2 = 23.
    expect(comp().layers).toMatchObject([
      { name: 'Layer 4', transform: { opacity: { value: 0 } } },
      { name: 'Layer 1', transform: { position: { value: { x: 14, y: 23 } } } },
    ])
    expect(store().project).toMatchObject({
      folders: [{ name: 'Poster Layers' }],
      assets: [{ width: 12 }, { vector: true }],
    })
    expect(comp()).toMatchObject({ folderId: null, bgColor: { a: 1 } })
    expect('hasRun' in window).toBe(false)
  })
})

it.each([
  ['document', async () => importPsd(await fetchFile(layersUrl), 'full')],
  ['drawing', () => importSvg(svg('viewBox="0 0 96 64"', SHAPES), 'layered')],
])('leaves nothing of a %s behind when the disk runs full', async (_name, run) => {
  const before = store().project
  // Bound before the spy takes its place, so that the real method can still be called for the
  // first write.
  const set = memory.set.bind(memory)
  // One write succeeds and each later one fails, so the import breaks off when part of it is
  // already stored. Failing at once would leave nothing to clean up.
  vi.spyOn(memory, 'set').mockImplementationOnce(set).mockRejectedValue(new Error('The disk is full.'))
  await run()
  expect(shown()?.message).toMatch(/: The disk is full\.$/)
  expect(store().project).toBe(before)
  // The first write did reach the store, so no keys are left just when the failed import has
  // removed it again.
  expect(await keyValueStore.keys()).toEqual([])
})
