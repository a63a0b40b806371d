import type { EvaluatedParams } from '../../../document/evaluation/frame-types.ts'
import type { PropertyValue } from '../../../document/records/value-types.ts'
import { asFinite, asNumber } from './param-values.ts'
import { checkbox, choice, color, gradient, layer, number, point, type EffectRecord } from './param-records.ts'

export const PARTICLE_EMITTER_EFFECT_ID = 'particle-emitter'
/** The stored shape that draws other layers as particles. */
export const PARTICLE_SHAPE_LAYER = 6
export const PARTICLE_BUDGET_LIMIT = 200_000
/** Per second. */
export const PARTICLE_RATE_LIMIT = 50_000

export const PARTICLE_EMITTER_EFFECT: EffectRecord = {
  id: PARTICLE_EMITTER_EFFECT_ID,
  name: 'Particle Emitter',
  category: 'Paths',
  pathOnly: true,
  paramGroups: [
    { title: 'Emission' },
    ...['Lifetime', 'Motion', 'Forces', 'Particle Shape', 'Color', 'Collision', 'Precalculation'].map((title) => ({
      title,
      collapsed: true,
    })),
  ],
  params: [
    number('rate', 'Particles / Second', 100, [0, PARTICLE_RATE_LIMIT, 1], { perPixel: 10, group: 'Emission' }),
    choice('directionMode', 'Direction Mode', 0, ['Path Normal', 'Path Tangent', 'Directional', 'Fill Outward'], {
      group: 'Emission',
    }),
    number('direction', 'Direction', -90, [-360, 360], {
      unit: '°',
      showIf: { param: 'directionMode', equals: 2 },
      group: 'Emission',
    }),
    choice('normalDirection', 'Side options', 0, ['Side A&B', 'Side A', 'Side B'], {
      optionValues: [2, 0, 1],
      showIf: { param: 'directionMode', equals: 0 },
      group: 'Emission',
    }),
    checkbox('showSource', 'Show Emitter', 0, { group: 'Emission' }),
    number('lifetime', 'Lifetime (Frames)', 60, [1, 3000], {
      perPixel: 1,
      integer: true,
      static: true,
      group: 'Lifetime',
    }),
    number('lifeVariation', 'Lifetime Variation', 20, [0, 100], { unit: '%', static: true, group: 'Lifetime' }),
    number('fadeIn', 'Fade In', 5, [0, 100], { unit: '%', group: 'Lifetime' }),
    number('fadeOut', 'Fade Out', 25, [0, 100], { unit: '%', group: 'Lifetime' }),
    number('speed', 'Speed (px/s)', 80, [0, 5000], { perPixel: 1, group: 'Motion' }),
    number('speedVariation', 'Speed Variation', 25, [0, 100], { unit: '%', group: 'Motion' }),
    number('spread', 'Spread', 30, [0, 360], { unit: '°', group: 'Motion' }),
    number('inertia', 'Inherited Inertia', 100, [0, 300], { unit: '%', group: 'Motion' }),
    point('gravity', 'Gravity (px/s²)', [0, 120], { noPointControl: true, group: 'Forces' }),
    point('wind', 'Wind (px/s²)', [0, 0], { noPointControl: true, group: 'Forces' }),
    number('drag', 'Drag / Second', 0.1, [0, 20, 0.01], { perPixel: 0.01, group: 'Forces' }),
    number('turbulence', 'Turbulence Strength', 0, [0, 3000], { perPixel: 1, group: 'Forces' }),
    checkbox('fluidTurbulence', 'Fluid Turbulence', 0, { group: 'Forces' }),
    number('turbulenceScale', 'Turbulence Scale', 100, [1, 2000], { perPixel: 1, group: 'Forces' }),
    number('turbulenceSpeed', 'Turbulence Evolution', 1, [0, 20, 0.01], {
      perPixel: 0.01,
      group: 'Forces',
      rotation: false,
    }),
    choice('shape', 'Shape', 0, ['Circle', 'Square', 'Triangle', 'Soft Glow', 'Streak', 'Layer'], {
      optionValues: [0, 1, 3, 4, 5, PARTICLE_SHAPE_LAYER],
      group: 'Particle Shape',
    }),
    layer('instanceLayer', 'Instance Layers', {
      static: true,
      showIf: { param: 'shape', equals: PARTICLE_SHAPE_LAYER },
      group: 'Particle Shape',
    }),
    number('size', 'Size', 5, [0.1, 500, 0.1], { perPixel: 0.1, group: 'Particle Shape' }),
    number('sizeVariation', 'Size Variation', 30, [0, 100], { unit: '%', group: 'Particle Shape' }),
    number('endSize', 'Size at Death', 20, [0, 500], { unit: '%', group: 'Particle Shape' }),
    number('opacity', 'Opacity', 100, [0, 100], { unit: '%', group: 'Particle Shape' }),
    number('rotation', 'Rotation', 0, [-360, 360], { unit: '°', group: 'Particle Shape' }),
    number('rotationVariation', 'Rotation Variation', 180, [0, 360], { unit: '°', group: 'Particle Shape' }),
    number('spin', 'Spin (Degrees / s)', 0, [-3600, 3600], { perPixel: 1, group: 'Particle Shape' }),
    checkbox('alignVelocity', 'Align to Velocity', 0, { group: 'Particle Shape' }),
    number('streakLength', 'Streak Length', 4, [1, 50, 0.1], {
      showIf: { param: 'shape', equals: 5 },
      group: 'Particle Shape',
    }),
    choice('colorMode', 'Color Source', 0, ['Source Path', 'Uniform Color', 'Lifetime', 'Velocity', 'Random'], {
      group: 'Color',
    }),
    color('color', 'Particle Color', [1, 0.6, 0.15], { showIf: { param: 'colorMode', equals: 1 }, group: 'Color' }),
    gradient(
      'lifeRamp',
      'Lifetime Ramp',
      [
        [0, [1, 0.85, 0.2]],
        [0.5, [1, 0.2, 0.08]],
        [1, [0.3, 0.08, 0.6, 0]],
      ],
      { showIf: { param: 'colorMode', equals: 2 }, group: 'Color' },
    ),
    gradient(
      'velocityRamp',
      'Velocity Ramp',
      [
        [0, [0.1, 0.4, 1]],
        [1, [1, 0.2, 0.05]],
      ],
      { showIf: { param: 'colorMode', equals: 3 }, group: 'Color' },
    ),
    gradient(
      'randomRamp',
      'Random Color Gradient',
      [
        [0, [0.1, 0.4, 1]],
        [0.5, [0.7, 0.15, 0.9]],
        [1, [1, 0.6, 0.15]],
      ],
      { showIf: { param: 'colorMode', equals: 4 }, group: 'Color' },
    ),
    number('velocityMin', 'Ramp Min (px/s)', 0, [0, 10000], {
      perPixel: 1,
      showIf: { param: 'colorMode', equals: 3 },
      group: 'Color',
    }),
    number('velocityMax', 'Ramp Max (px/s)', 500, [0, 10000], {
      perPixel: 1,
      showIf: { param: 'colorMode', equals: 3 },
      group: 'Color',
    }),
    checkbox('selfCollision', 'Particle Collision', 0, { static: true, group: 'Collision' }),
    checkbox('emitterCollision', 'Self Collision', 0, { static: true, group: 'Collision' }),
    number('bounce', 'Bounce', 60, [0, 100], { unit: '%', group: 'Collision' }),
    number('collisionFriction', 'Friction', 10, [0, 100], { unit: '%', group: 'Collision' }),
    checkbox('collideLeft', 'Collide Left Edge', 0, { static: true, group: 'Collision' }),
    checkbox('collideRight', 'Collide Right Edge', 0, { static: true, group: 'Collision' }),
    checkbox('collideTop', 'Collide Top Edge', 0, { static: true, group: 'Collision' }),
    checkbox('collideBottom', 'Collide Bottom Edge', 0, { static: true, group: 'Collision' }),
    layer('collisionLayer', 'Collision Layers', { static: true, layerFilter: 'path', group: 'Collision' }),
    number('seed', 'Random Seed', 1, [0, 1000000], {
      perPixel: 1,
      integer: true,
      static: true,
      group: 'Precalculation',
    }),
    choice('quality', 'Integration Quality', 1, ['Standard · 1 substep', 'High · 2 substeps', 'Ultra · 4 substeps'], {
      static: true,
      group: 'Precalculation',
    }),
    number('maxParticles', 'Total Particle Budget', 100000, [1, PARTICLE_BUDGET_LIMIT], {
      perPixel: 100,
      integer: true,
      static: true,
      group: 'Precalculation',
    }),
  ],
}

/** What particles look like; changing these leaves the precalculated motion valid, unless particles collide. */
export const PARTICLE_RENDER_ONLY_PARAMS: ReadonlySet<string> = new Set([
  'pathStart',
  'pathEnd',
  'showSource',
  'fadeIn',
  'fadeOut',
  'shape',
  'size',
  'sizeVariation',
  'endSize',
  'opacity',
  'rotation',
  'rotationVariation',
  'spin',
  'alignVelocity',
  'streakLength',
  'colorMode',
  'color',
  'lifeRamp',
  'velocityRamp',
  'randomRamp',
  'velocityMin',
  'velocityMax',
])

const DEFAULTS: ReadonlyMap<string, PropertyValue> = new Map(
  PARTICLE_EMITTER_EFFECT.params.map((param) => [param.id, param.default]),
)

/** A new record, whose values belong to the definition: read them only. */
export function particleEmitterDefaults(): EvaluatedParams {
  return Object.fromEntries(DEFAULTS)
}

/** A number of an emitter, or its default when the emitter lacks it. */
export function particleParam(params: EvaluatedParams, id: string): number {
  const stored = Object.hasOwn(params, id) ? params[id] : undefined
  return asFinite(stored, asNumber(DEFAULTS.get(id)))
}
