import type { EvaluatedParams } from '../../../document/records/evaluated-types.ts'
import type { Affine2D } from '../../../document/records/geometry-types.ts'
import type { Gradient, Rect } from '../../../document/records/value-types.ts'
import { asColor } from '../../effects/catalogue/param-values.ts'
import { PARTICLE_SHAPE_LAYER, particleParam } from '../../effects/catalogue/particle-emitter.ts'
import { touchedPixels } from '../../gpu/pixel-rect.ts'
import { framePosition } from './emission-plan.ts'
import { RAMP_STEPS, rampTable } from './paint-colors.ts'
import { type ParticleState, visitParticles } from './particle-states.ts'
import type { ParticleStretch } from './particle-types.ts'
import { particleRandom, particleSpriteIndex } from './seeded-random.ts'

/**
 * x and y of the middle, half the width and height, red, green, blue, alpha, and the angle in radians. The rest is
 * free: shaders read four numbers at once.
 */
export const FLOATS_PER_PARTICLE = 12
/** The data's length is a multiple of so many particles. */
export const PARTICLES_PER_ROW = 512
const ROW = FLOATS_PER_PARTICLE * PARTICLES_PER_ROW
/** However small it is. */
const PIXELS_OF_A_PARTICLE = 100
const SHAPE_STREAK = 5
const RADIANS = Math.PI / 180

const COLOR_UNIFORM = 1
const COLOR_LIFETIME = 2
const COLOR_VELOCITY = 3
const COLOR_RANDOM = 4

/** A layer as particles show it. */
export interface ParticleSprite {
  /** Premultiplied, and no larger than what it shows. */
  texture: WebGLTexture
  width: number
  height: number
  /** 0 to 1. */
  opacity: number
}

export interface ParticlePicture {
  simulation: ParticleStretch
  /** In seconds of the emitter's composition. */
  time: number
  /** At that time. Colours are those of the frame's buffers, here as well as in `colors`. */
  params: EvaluatedParams
  /** Four numbers for each record of the simulation. */
  colors: Float32Array
  /** From where the particles are to pixels of the picture. */
  matrix: Affine2D
  width: number
  height: number
  /** Null for layers that show nothing. */
  sprites: readonly (ParticleSprite | null)[]
}

/** Particles that are drawn at once. */
export interface ParticleGroup {
  sprite: ParticleSprite | null
  first: number
  count: number
}

/** What the GPU needs of the particles in a picture. The memory is used again for the next one. */
export class ParticleInstances {
  data = new Float32Array(0)
  groups: ParticleGroup[] = []
  /** What drawing them costs, in pixels. */
  cost = 0
  readonly #bounds = { minX: Infinity, minY: Infinity, maxX: -Infinity, maxY: -Infinity }

  fill(picture: ParticlePicture): void {
    const { simulation, time, params } = picture
    const position = Math.max(0, framePosition(time, simulation.fps))
    const indices = simulation.frames[Math.floor(position) - simulation.start]?.indices ?? new Uint32Array(0)
    const needed = FLOATS_PER_PARTICLE * indices.length
    if (needed > this.data.length) {
      this.data = new Float32Array(ROW * Math.ceil(Math.max(needed, 2 * this.data.length) / ROW))
    }
    this.groups = groupsOf(picture, indices)
    this.cost = 0
    Object.assign(this.#bounds, { minX: Infinity, minY: Infinity, maxX: -Infinity, maxY: -Infinity })
    const look = new ParticleLook(picture, position)
    const isFluid = particleParam(params, 'fluidTurbulence') > 0.5
    visitParticles(simulation, position, isFluid, (index, state) => this.#add(look, index, state))
  }

  /** The whole pixels that particles touch. */
  region(width: number, height: number): Rect | null {
    const { minX, minY, maxX, maxY } = this.#bounds
    return maxX < minX ? null : touchedPixels({ x: minX, y: minY, w: maxX - minX, h: maxY - minY }, width, height, 2)
  }

  #add(look: ParticleLook, index: number, state: ParticleState) {
    const group = this.groups[look.groupOf(index)]
    if (!group) return
    const at = FLOATS_PER_PARTICLE * (group.first + group.count)
    if (!look.write(index, state, group.sprite, this.data, at)) return
    group.count++
    const { x, y, radius } = look
    this.cost += PIXELS_OF_A_PARTICLE + 4 * radius * radius
    const bounds = this.#bounds
    bounds.minX = Math.min(bounds.minX, x - radius)
    bounds.minY = Math.min(bounds.minY, y - radius)
    bounds.maxX = Math.max(bounds.maxX, x + radius)
    bounds.maxY = Math.max(bounds.maxY, y + radius)
  }
}

function isSpriteShape(params: EvaluatedParams): boolean {
  return Math.round(particleParam(params, 'shape')) === PARTICLE_SHAPE_LAYER
}

/** One group, or one for each layer that particles show, with room for all that show it. */
function groupsOf({ simulation, params, sprites }: ParticlePicture, indices: Uint32Array): ParticleGroup[] {
  if (!isSpriteShape(params)) return [{ sprite: null, first: 0, count: 0 }]
  const seed = particleParam(params, 'seed')
  const counts = new Uint32Array(sprites.length)
  if (sprites.length > 0) {
    const { numbers } = simulation.records
    for (const index of indices) counts[particleSpriteIndex(numbers[index]!, seed, sprites.length)]!++
  }
  let first = 0
  return sprites.map((sprite, position) => {
    const group = { sprite, first, count: 0 }
    first += counts[position]!
    return group
  })
}

/** How the particles of one picture look. */
class ParticleLook {
  /** Of the particle that was written last, in pixels. */
  x = 0
  y = 0
  radius = 0
  readonly #picture: ParticlePicture
  readonly #position: number
  readonly #scale: number
  readonly #values: ReturnType<typeof readLook>
  readonly #ramp: Float32Array

  constructor(picture: ParticlePicture, position: number) {
    const [a, b, c, d] = picture.matrix
    this.#picture = picture
    this.#position = position
    this.#scale = Math.max(Math.hypot(a, b), Math.hypot(c, d))
    this.#values = readLook(picture.params)
    this.#ramp = rampTable(picture.params[this.#values.rampName] as Gradient | undefined)
  }

  groupOf(index: number): number {
    const { isSprite, seed } = this.#values
    const { simulation, sprites } = this.#picture
    return isSprite ? particleSpriteIndex(simulation.records.numbers[index]!, seed, sprites.length) : 0
  }

  /** False for a particle that can't be seen. */
  write(index: number, state: ParticleState, sprite: ParticleSprite | null, data: Float32Array, at: number): boolean {
    const look = this.#values
    if (look.isSprite && !sprite) return false
    const { fps, records } = this.#picture.simulation
    const { variations, rotations, births } = records
    const { x, y, age } = state
    const size = look.size * (1 + variations[index]! * look.sizeVariation) * (1 + (look.endSize - 1) * age)
    if (!(size > 0)) return false
    let halfWidth = 0.5 * size
    let halfHeight = halfWidth
    if (sprite) {
      const longest = Math.max(sprite.width, sprite.height)
      halfWidth *= sprite.width / longest
      halfHeight *= sprite.height / longest
    } else if (look.isStreak) halfWidth *= look.streakLength
    if (!this.#isVisible(x, y, Math.max(halfWidth, halfHeight))) return false
    const fadeIn = look.fadeIn > 0 ? Math.min(1, age / look.fadeIn) : 1
    const fadeOut = look.fadeOut > 0 ? Math.min(1, (1 - age) / look.fadeOut) : 1
    this.#writeColor(index, state, sprite, data, at + 4)
    const alpha = data[at + 7]! * look.opacity * fadeIn * fadeOut
    if (!(alpha > 0)) return false
    const spin = (look.spin * (this.#position - births[index]!)) / fps
    // Turned at random, nobody could see where particles fly to.
    const variation = look.isAligned ? 0 : rotations[index]! * look.rotationVariation
    const angle = (look.rotation + variation + spin) * RADIANS
    data[at] = x
    data[at + 1] = y
    data[at + 2] = halfWidth
    data[at + 3] = halfHeight
    data[at + 7] = Math.min(1, alpha)
    data[at + 8] = look.isAligned ? angle + Math.atan2(state.vy, state.vx) : angle
    return true
  }

  #isVisible(x: number, y: number, reach: number): boolean {
    const { matrix, width, height } = this.#picture
    const [a, b, c, d, e, f] = matrix
    // Corners are farther away than sides.
    const radius = (this.radius = 1.42 * reach * this.#scale)
    const pixelX = (this.x = a * x + c * y + e)
    const pixelY = (this.y = b * x + d * y + f)
    return pixelX + radius >= 0 && pixelY + radius >= 0 && pixelX - radius <= width && pixelY - radius <= height
  }

  #writeColor(index: number, state: ParticleState, sprite: ParticleSprite | null, data: Float32Array, at: number) {
    const { colorMode, color, velocityMin, velocityRange, seed } = this.#values
    if (sprite) {
      data[at + 3] = sprite.opacity
      return
    }
    if (colorMode === COLOR_UNIFORM) return copyColor(color, 0, data, at)
    if (colorMode === COLOR_LIFETIME) return this.#writeRamp(state.age, data, at)
    if (colorMode === COLOR_VELOCITY) {
      const speed = Math.sqrt(state.vx * state.vx + state.vy * state.vy)
      return this.#writeRamp((speed - velocityMin) / velocityRange, data, at)
    }
    if (colorMode === COLOR_RANDOM) {
      const number = this.#picture.simulation.records.numbers[index]!
      return this.#writeRamp(particleRandom(number, seed), data, at)
    }
    copyColor(this.#picture.colors, 4 * index, data, at)
  }

  #writeRamp(place: number, data: Float32Array, at: number) {
    const step = Math.round(Math.min(1, Math.max(0, place)) * RAMP_STEPS)
    copyColor(this.#ramp, 4 * step, data, at)
  }
}

function copyColor(colors: ArrayLike<number>, from: number, data: Float32Array, at: number) {
  data[at] = colors[from]!
  data[at + 1] = colors[from + 1]!
  data[at + 2] = colors[from + 2]!
  data[at + 3] = colors[from + 3]!
}

/** How far particles may reach from their middles. */
export function particleReach(params: EvaluatedParams): number {
  const { size, sizeVariation, endSize, isStreak, streakLength } = readLook(params)
  return 0.71 * size * (1 + sizeVariation) * Math.max(1, endSize) * (isStreak ? Math.max(1, streakLength) : 1)
}

function readLook(params: EvaluatedParams) {
  const read = (id: string) => particleParam(params, id)
  const colorMode = Math.round(read('colorMode'))
  const shape = Math.round(read('shape'))
  const { r, g, b, a } = asColor(params['color'])
  return {
    isSprite: shape === PARTICLE_SHAPE_LAYER,
    isStreak: shape === SHAPE_STREAK,
    isAligned: shape === SHAPE_STREAK || read('alignVelocity') > 0,
    colorMode,
    rampName: colorMode === COLOR_LIFETIME ? 'lifeRamp' : colorMode === COLOR_RANDOM ? 'randomRamp' : 'velocityRamp',
    color: [r, g, b, a],
    seed: read('seed'),
    size: read('size'),
    sizeVariation: read('sizeVariation') / 100,
    endSize: read('endSize') / 100,
    opacity: read('opacity') / 100,
    fadeIn: read('fadeIn') / 100,
    fadeOut: read('fadeOut') / 100,
    velocityMin: read('velocityMin'),
    velocityRange: Math.max(0.0001, read('velocityMax') - read('velocityMin')),
    rotation: read('rotation'),
    rotationVariation: read('rotationVariation'),
    spin: read('spin'),
    streakLength: read('streakLength'),
  }
}
