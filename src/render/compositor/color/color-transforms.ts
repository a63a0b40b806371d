/*
 * Turns requests for colour conversions into chains of OCIO processors, and those into GLSL or
 * into converted numbers. Colour space and display conversions go through a cache in the loaded
 * configuration, while `buildTransform` makes a chain that belongs to its caller. A chain runs in
 * array order, in the shader as well as on the CPU.
 */
import type { Processor, ProcessorRequest, ShaderTexture, ShaderUniform } from '../../../../vendor/opencolorio/ocio.mjs'
import type { LoadedColorConfig, ColorTransform } from './color-configs.ts'
import { OcioFailure } from './ocio-module.ts'

/** A transform as GLSL: `vec4 ocioTransform(vec4)` with everything that it needs. */
export interface ColorShader {
  text: string
  textures: readonly ShaderTexture[]
  uniforms: readonly ShaderUniform[]
}

const FUNCTION_NAME = 'ocioTransform'

export function isNoOpTransform(transform: ColorTransform): boolean {
  // An empty chain counts as doing nothing.
  return transform.every((processor) => processor.isNoOp())
}

/** The same for transforms that do the same. */
export function transformId(transform: ColorTransform): string {
  return transform.map((processor) => processor.cacheId()).join('+')
}

/**
 * The result belongs to `loaded.transforms` and is shared: passing it to `deleteTransform` would
 * leave deleted processors for the next caller. A failed build throws before `set`, so it is not
 * remembered.
 */
function cached(loaded: LoadedColorConfig, key: string, requests: () => ProcessorRequest[]): ColorTransform {
  let transform = loaded.transforms.get(key)
  if (!transform) loaded.transforms.set(key, (transform = buildTransform(loaded, requests())))
  return transform
}

export function buildTransform({ config }: LoadedColorConfig, requests: readonly ProcessorRequest[]): ColorTransform {
  const processors: Processor[] = []
  try {
    for (const request of requests) processors.push(config.processor(request))
    return processors
  } catch (error) {
    // Frees the processors made before the failing request, since the caller never receives them.
    deleteTransform(processors)
    throw new OcioFailure(error)
  }
}

export function deleteTransform(transform: ColorTransform): void {
  for (const processor of transform) processor.delete()
}

export function colorSpaceProcessor(loaded: LoadedColorConfig, src: string, dst: string): ColorTransform {
  return cached(loaded, `cs|${src}|${dst}`, () => [{ type: 'colorspace', src, dst }])
}

/** From a colour space to what a display shows, with a look in between when the configuration has it. */
export function displayViewProcessor(
  loaded: LoadedColorConfig,
  src: string,
  display: string,
  view: string,
  look?: string,
): ColorTransform {
  const views = Object.hasOwn(loaded.info.views, display) ? loaded.info.views[display] : undefined
  if (!views) throw new Error(`OCIO display "${display}" does not exist in the active config.`)
  if (!views.includes(view)) throw new Error(`OCIO view "${view}" does not exist for display "${display}".`)
  // An unknown look becomes the empty string, and so shares its cache entry with no look at all.
  const knownLook = look && loaded.info.looks.includes(look) ? look : ''
  return cached(loaded, `dv|${src}|${display}|${view}|${knownLook}`, () => [
    ...(knownLook ? [{ type: 'look', src, dst: src, looks: knownLook } as const] : []),
    { type: 'display', src, display, view },
  ])
}

export function transformShader(transform: ColorTransform): ColorShader {
  // The index keeps functions and resources of several processors apart within one shader text.
  const shaders = transform.map((processor, index) =>
    processor.shader({
      functionName: `${FUNCTION_NAME}${index}`,
      resourcePrefix: `${FUNCTION_NAME}${index}_`,
      optimization: 'lossless',
    }),
  )
  // The first processor ends up innermost: two give `ocioTransform1(ocioTransform0(color))`, none
  // gives plain `color`.
  const calls = shaders.reduce((inner, { functionName }) => `${functionName}(${inner})`, 'color')
  return {
    text: `${shaders.map(({ text }) => text).join('\n')}\nvec4 ${FUNCTION_NAME}(vec4 color) { return ${calls}; }\n`,
    textures: shaders.flatMap(({ textures }) => textures),
    uniforms: shaders.flatMap(({ uniforms }) => uniforms),
  }
}

/** Converts one colour without the GPU. */
export function transformColor(
  transform: ColorTransform,
  color: readonly [number, number, number],
): [number, number, number] {
  const pixel = Float32Array.of(...color)
  // Each processor overwrites `pixel`, which is the input of the next.
  for (const processor of transform) processor.apply(pixel, 3)
  return [pixel[0]!, pixel[1]!, pixel[2]!]
}
