import { parseHexColor } from '../../src/document/color/color-conversions.ts'
import type { EffectDefinition, EffectParamDefinition } from '../../src/document/effects/effect-types.ts'
import { staticProperty } from '../../src/document/layers/layer-factory.ts'
import type { Asset, Composition } from '../../src/document/records/document-types.ts'
import type { EffectInstance } from '../../src/document/records/layer-types.ts'
import type { PropertyValue } from '../../src/document/records/value-types.ts'
import { RenderEngine } from '../../src/render/compositor/engine/render-engine.ts'
import { registerBuiltinFonts } from '../../src/render/content/fonts/builtin-fonts.ts'
import { BUILTIN_EFFECTS } from '../../src/render/effects/catalogue/builtin-effects.ts'
import { createGpuContext } from '../../src/render/gpu/gpu-context.ts'
import { tellingValue } from '../../src/render/testing/telling-settings.ts'
import { compositionsWith, loadAssets } from './pictures.ts'

const TIME = 1
const LARGE_SHEET = 6
/** That of the compositions. */
const FULL_WIDTH = 1920

interface Sample {
  definition: EffectDefinition
  /** As they were typed. */
  settings: URLSearchParams
}

function samplesOf(words: readonly string[]): Sample[] {
  const drawn = BUILTIN_EFFECTS.filter(({ hidden, audioOnly }) => !hidden && !audioOnly)
  if (words.length === 0) return drawn.map((definition) => ({ definition, settings: new URLSearchParams() }))
  return words.flatMap((word) => {
    const [name = '', settings] = word.split('?')
    const found = BUILTIN_EFFECTS.filter(({ id, category }) => id === name || category === name)
    if (found.length === 0) console.error(`There is no effect or category "${name}".`)
    return found.map((definition) => ({ definition, settings: new URLSearchParams(settings) }))
  })
}

function parseValue({ type }: EffectParamDefinition, text: string): PropertyValue {
  const points = text.split(';').map((pair) => pair.split(',').map(Number) as [x: number, y: number])
  const [[x, y]] = points as [[number, number]]
  if (type === 'vec2') return { x, y }
  if (type === 'color') return { ...parseHexColor(text)!, a: 1 }
  if (type !== 'curve') return type === 'text' || type === 'layer' ? text : Number(text)
  const flat = { x: 0, y: 0 }
  return { closed: false, vertices: points.map(([px, py]) => ({ p: { x: px, y: py }, in: flat, out: flat })) }
}

function instanceOf({ definition, settings }: Sample): EffectInstance {
  const params = definition.params.map((param) => {
    const typed = settings.get(param.id)
    return [param.id, staticProperty(typed === null ? tellingValue(definition, param) : parseValue(param, typed))]
  })
  return { id: 'sample', effectId: definition.id, enabled: true, params: Object.fromEntries(params) }
}

class Painter {
  readonly #canvas: OffscreenCanvas
  readonly #engine: RenderEngine
  readonly #assets: readonly Asset[]

  constructor(assets: readonly Asset[], width: number) {
    this.#assets = assets
    this.#canvas = new OffscreenCanvas(width, (width * 9) / 16)
    this.#engine = new RenderEngine(createGpuContext(this.#canvas, { preserveDrawingBuffer: true })!)
  }

  async paint(comp: Composition): Promise<HTMLCanvasElement> {
    const { width, height } = this.#canvas
    const job = { comp, time: TIME, assets: this.#assets, target: { fbo: null, width, height, flipY: true } }
    for (let tries = 0; tries < 50; tries++) {
      await this.#engine.render(job)
      if (!this.#engine.frameIncomplete) break
      await new Promise((resolve) => setTimeout(resolve, 20))
    }
    const picture = document.createElement('canvas')
    Object.assign(picture, { width, height })
    picture.getContext('2d')!.drawImage(this.#canvas, 0, 0)
    return picture
  }
}

/** Of texts that arrive, three moments. */
function momentsOf(sample: Sample): Sample[] {
  const { definition, settings } = sample
  const progress = definition.params.find(({ id }) => id === 'completion' || id === 'progress')
  if (definition.category !== 'Text' || !progress || settings.has(progress.id)) return [sample]
  return ['20', '50', '80'].map((value) => ({
    definition,
    settings: new URLSearchParams([...settings, [progress.id, value]]),
  }))
}

function sectionOf(category: string): HTMLElement {
  const id = category.toLowerCase().replace(/\W+/g, '-')
  const known = document.getElementById(id)
  if (known) return known
  const section = document.createElement('section')
  section.id = id
  document.body.append(section)
  return section
}

async function drawSheet(): Promise<void> {
  const words = location.search.slice(1).split('&').filter(Boolean).map(decodeURIComponent)
  const samples = samplesOf(words.filter((word) => word !== 'float' && word !== 'full'))
  const isFull = words.includes('full')
  const width = isFull ? FULL_WIDTH : samples.length <= LARGE_SHEET ? 512 : 254
  document.body.style.setProperty('--width', `${isFull ? width : width * 3 + 4}px`)
  registerBuiltinFonts()
  await document.fonts.load('700 100px Inter')
  const painter = new Painter(await loadAssets(words.includes('float')), width)
  for (const sample of samples) {
    const { id, name, category } = sample.definition
    const caption = document.createElement('figcaption')
    const figure = document.createElement('figure')
    figure.append(caption)
    sectionOf(category).append(figure)
    caption.textContent = `${name} · ${id} ${decodeURIComponent(String(sample.settings))}`
    try {
      for (const moment of momentsOf(sample)) {
        for (const comp of compositionsWith([instanceOf(moment)], category)) figure.append(await painter.paint(comp))
      }
    } catch (error) {
      caption.textContent += ` – ${String(error)}`
      console.error(`${id}: ${String(error)}`)
    }
  }
}

await drawSheet()
document.body.dataset['finished'] = ''
