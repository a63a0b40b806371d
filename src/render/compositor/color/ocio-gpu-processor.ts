import { errorMessage } from '../../../base/error-message.ts'
import { linearToSrgb } from '../../../document/color/srgb.ts'
import type { Asset, ColorManagementSettings, LutFile } from '../../../document/records/document-types.ts'
import type { Color, Rect } from '../../../document/records/value-types.ts'
import { requireFloatTargets } from '../../gpu/gpu-context.ts'
import type { OutsideTarget, RenderTarget } from '../../gpu/gpu-types.ts'
import {
  colorManagementConfig,
  loadColorConfig,
  ocioConfigKey,
  type LoadedColorConfig,
  type ColorTransform,
} from './color-configs.ts'
import { ocioEffectTransformSpec } from './color-effects.ts'
import {
  assetColorSpaceName,
  authoringColorSpaceName,
  linearRec709SpaceName,
  requireWorkingSpace,
} from './color-space-names.ts'
import {
  colorSpaceProcessor,
  deleteTransform,
  displayViewProcessor,
  isNoOpTransform,
  transformColor,
  transformId,
  transformShader,
} from './color-transforms.ts'
import { canvasColorSpace, displayedColorsOf } from './displayed-colors.ts'
import { OcioPrograms, type OcioPassKind, type OcioProgram } from './ocio-programs.ts'

/** A colour transform that is ready to draw. */
export interface OcioTransform {
  processor: ColorTransform
  program: OcioProgram
}

/**
 * Between the working space and sRGB, which is what effects that judge shades expect. Light beyond white, and below
 * black, keeps its place on the curve.
 */
interface DisplayColors {
  to: OcioTransform
  from: OcioTransform
  /** A typed colour there. */
  ofTyped: (color: Color) => Color
  /** Whether the working space holds light itself, as linear ones do: layers are then blended as light is. */
  isWorkingWithLight: boolean
}

interface OcioFrameState {
  settings: ColorManagementSettings
  assets: readonly Asset[]
  loaded: LoadedColorConfig
  working: string
  display: OcioTransform
  canvasSpace: PredefinedColorSpace
  /** From typed colours to the working space; null when these are the same. */
  authoring: OcioTransform | null
  inputs: ReadonlyMap<string, OcioTransform | null>
  /** Made when the first effect needs it. Null when the configuration doesn't know how light becomes sRGB. */
  displayColors?: DisplayColors | null
  toWorking: (color: Color) => Color
}

const MAX_EFFECT_TRANSFORMS = 256
const MAX_COLORS = 4096

/** Colour management of one GPU context: what comes in, what is shown, and the colour effects. */
export class OcioGpuProcessor {
  readonly #gl: WebGL2RenderingContext
  readonly #programs: OcioPrograms
  #state: OcioFrameState | null = null
  #effectSettings: ColorManagementSettings | undefined
  #effectLoaded: LoadedColorConfig | null = null
  readonly #effectTransforms = new Map<string, OcioTransform | null>()

  constructor(gl: WebGL2RenderingContext) {
    this.#gl = gl
    this.#programs = new OcioPrograms(gl)
  }

  /** Whether the frame being drawn is colour managed. */
  get active(): boolean {
    return this.#state !== null
  }

  /** What a canvas has to say of the frame that it shows. */
  get canvasSpace(): PredefinedColorSpace {
    return this.#state?.canvasSpace ?? 'srgb'
  }

  /** Before a frame. Answers whether it is colour managed; then its buffers hold floats in the working space. */
  async prepare(settings: ColorManagementSettings | undefined, assets: readonly Asset[]): Promise<boolean> {
    if (!settings?.enabled) {
      this.#state = null
      return false
    }
    const before = this.#state
    if (before?.settings === settings && before.assets === assets) return true
    requireFloatTargets(this.#gl)
    const isSameConfig = before !== null && before.settings.config === settings.config
    const loaded = isSameConfig ? before.loaded : await loadColorConfig(settings.config)
    this.#state = this.#createState(settings, assets, loaded)
    return true
  }

  /** Before a frame that has colour effects, which work without colour management too. */
  async prepareEffects(settings: ColorManagementSettings | undefined, needed: boolean): Promise<void> {
    this.#effectSettings = settings
    if (!needed) return
    const config = colorManagementConfig(settings)
    if (this.#effectLoaded?.info.key !== ocioConfigKey(config)) this.#effectLoaded = await loadColorConfig(config)
  }

  /** Of an asset's pictures, or of everything drawn without media. Null when nothing is to convert. */
  inputFor(assetId?: string): OcioTransform | null {
    if (!this.#state) return null
    return assetId === undefined ? this.#state.authoring : (this.#state.inputs.get(assetId) ?? null)
  }

  runInput({ program }: OcioTransform, source: WebGLTexture, target: RenderTarget, region?: Rect | null): void {
    this.#programs.draw(program, source, target, () => {}, region)
  }

  /** A typed colour in the working space. */
  toWorking(color: Color): Color {
    return this.#state ? this.#state.toWorking(color) : color
  }

  /** Null in frames that hold display colours already. */
  get displayColors(): DisplayColors | null {
    const state = this.#state
    if (!state) return null
    if (state.displayColors === undefined) state.displayColors = this.#createDisplayColors(state)
    return state.displayColors
  }

  /** Whether half of a layer's light is half of its opacity, and not what looks half as bright. */
  get blendsLight(): boolean {
    return this.displayColors?.isWorkingWithLight ?? false
  }

  /**
   * Null when the effect changes nothing or its transform can't be built, which `colorEffectFailure` tells the user.
   * What goes wrong on the GPU may pass: it is thrown, as by any other effect, and not remembered.
   */
  effectTransform(
    effectId: string,
    params: Readonly<Record<string, unknown>>,
    lutFiles: readonly LutFile[],
  ): OcioTransform | null {
    const loaded = this.#effectLoaded
    if (!loaded) return null
    const spec = reportFailure(effectId, () =>
      ocioEffectTransformSpec(loaded, this.#effectSettings, effectId, params, lutFiles),
    )
    if (!spec) return null
    const known = this.#effectTransforms.get(spec.key)
    if (known !== undefined) return known
    const processor = reportFailure(effectId, spec.build)
    const made = processor && this.#effectOf(loaded, processor)
    if (this.#effectTransforms.size > MAX_EFFECT_TRANSFORMS) this.#forgetEffects()
    this.#effectTransforms.set(spec.key, made)
    return made
  }

  /** `mix` from 0, the picture as it is, to 1. */
  runEffect(
    { program }: OcioTransform,
    source: WebGLTexture,
    target: RenderTarget,
    mix: number,
    region?: Rect | null,
  ): void {
    this.#programs.draw(program, source, target, (gl) => gl.uniform1f(program.uMix, mix), region)
  }

  /** Shows a finished frame over a background that is in the working space: as the view has it, or in typed colours. */
  runDisplay(source: WebGLTexture, target: OutsideTarget, background: Color, isTyped = false): void {
    const state = this.#state
    if (!state) throw new Error('Color management is not active for this frame.')
    const { program } = isTyped ? this.#toTyped(state) : state.display
    this.#programs.draw(program, source, target, (gl) => {
      gl.uniform2f(program.uSize, target.width, target.height)
      gl.uniform4f(program.uBg, background.r, background.g, background.b, background.a)
      gl.uniform1f(program.uFlipY, target.flipY ? 1 : 0)
    })
  }

  destroy(): void {
    this.#forgetEffects()
    this.#programs.destroy()
    this.#state = null
  }

  #createState(settings: ColorManagementSettings, assets: readonly Asset[], loaded: LoadedColorConfig): OcioFrameState {
    const working = requireWorkingSpace(loaded, settings)
    const { display, view, look } = settings
    const before = this.#state
    const kept = before && isSameDisplay(before, settings, loaded, working) ? before : null
    const toDisplay = () => displayViewProcessor(loaded, working, display, view, look)
    const fromSpace = (space: string) => this.#spaceTransform(loaded, space, working)
    const media = assets.filter(({ type }) => type !== 'audio')
    const authoring = kept ? kept.authoring : fromSpace(authoringColorSpaceName(loaded, settings))
    return {
      settings,
      assets,
      loaded,
      working,
      display: kept ? kept.display : this.#transform(loaded, toDisplay(), 'display'),
      canvasSpace: canvasColorSpace(displayedColorsOf(loaded, settings)),
      authoring,
      inputs: new Map(media.map((asset) => [asset.id, fromSpace(assetColorSpaceName(loaded, asset))])),
      ...(kept?.displayColors !== undefined ? { displayColors: kept.displayColors } : {}),
      toWorking: kept ? kept.toWorking : authoring ? colorConversion(authoring.processor) : (color) => color,
    }
  }

  #createDisplayColors({ loaded, settings, working }: OcioFrameState): DisplayColors | null {
    const typed = authoringColorSpaceName(loaded, settings)
    const light = linearRec709SpaceName(loaded)
    if (!light) return null
    const toLight = colorSpaceProcessor(loaded, working, light)
    const lightOf = (grey: number) => transformColor(toLight, [grey, grey, grey])[1]
    const shade = (value: number) => Math.sign(value) * linearToSrgb(Math.abs(value))
    return {
      to: this.#transform(loaded, toLight, 'to-display-colors'),
      from: this.#transform(loaded, colorSpaceProcessor(loaded, light, working), 'from-display-colors'),
      ofTyped: colorConversion(colorSpaceProcessor(loaded, typed, light), shade),
      isWorkingWithLight: Math.abs(lightOf(0.5) - 2 * lightOf(0.25)) < 1e-3,
    }
  }

  #toTyped({ loaded, settings, working }: OcioFrameState): OcioTransform {
    const typed = authoringColorSpaceName(loaded, settings)
    return this.#transform(loaded, colorSpaceProcessor(loaded, working, typed), 'display')
  }

  #spaceTransform(loaded: LoadedColorConfig, from: string, to: string): OcioTransform | null {
    if (from === to) return null
    const processor = colorSpaceProcessor(loaded, from, to)
    return isNoOpTransform(processor) ? null : this.#transform(loaded, processor, 'input')
  }

  #transform(loaded: LoadedColorConfig, processor: ColorTransform, kind: OcioPassKind): OcioTransform {
    const key = `${loaded.info.key}|${transformId(processor)}`
    return { processor, program: this.#programs.get(kind, key, () => transformShader(processor)) }
  }

  /** Takes the processor over. */
  #effectOf(loaded: LoadedColorConfig, processor: ColorTransform): OcioTransform | null {
    let made: OcioTransform | null = null
    try {
      if (!isNoOpTransform(processor)) made = this.#transform(loaded, processor, 'effect')
      return made
    } finally {
      if (!made) deleteTransform(processor)
    }
  }

  #forgetEffects() {
    for (const transform of this.#effectTransforms.values()) if (transform) deleteTransform(transform.processor)
    this.#effectTransforms.clear()
  }
}

/** Typed colours are few, and converted for each frame. */
function colorConversion(
  transform: ColorTransform,
  encode: (channel: number) => number = (channel) => channel,
): (color: Color) => Color {
  const known = new Map<string, Color>()
  return (color) => {
    const key = `${color.r},${color.g},${color.b},${color.a}`
    let converted = known.get(key)
    if (!converted) {
      const [r, g, b] = transformColor(transform, [color.r, color.g, color.b])
      converted = { r: encode(r), g: encode(g), b: encode(b), a: color.a }
      if (known.size > MAX_COLORS) known.clear()
      known.set(key, converted)
    }
    return converted
  }
}

function isSameDisplay(
  state: OcioFrameState,
  { display, view, look, authoringSpace }: ColorManagementSettings,
  loaded: LoadedColorConfig,
  working: string,
): boolean {
  const before = state.settings
  return (
    state.loaded === loaded &&
    state.working === working &&
    before.display === display &&
    before.view === view &&
    before.look === look &&
    before.authoringSpace === authoringSpace
  )
}

function reportFailure<Result>(effectId: string, run: () => Result): Result | null {
  try {
    return run()
  } catch (error) {
    console.warn(`[ocio] ${effectId}: ${errorMessage(error)}`)
    return null
  }
}
