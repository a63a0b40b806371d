/*
 * Puts formulas on small compositions made in memory and compares the value of the property, or
 * the complaint, with what is expected. Most cases take one path: the composition is cloned, one
 * property of the clone gets the formula, the formula is validated, and only if that finds nothing
 * is the property evaluated. The effect and the formula language are registered once for all
 * tests, so a test that swaps the language has to install it again before it ends.
 */
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { registerEffectDefinitions } from '../document/effects/effect-registry.ts'
import type { EffectParamDefinition } from '../document/effects/effect-types.ts'
import { evaluateProperty, validateFormula } from '../document/evaluation/evaluate-property.ts'
import { makeEvaluationContext, setFormulaLanguage } from '../document/evaluation/evaluation-context.ts'
import { resolvePropertyPath } from '../document/evaluation/resolve-property.ts'
import { layerContentBox } from '../document/layers/content-box.ts'
import { createComposition, createLayer, staticProperty } from '../document/layers/layer-factory.ts'
import { evaluateCompFrame } from '../document/layers/layer-render-state.ts'
import { installSpatialEvaluation } from '../document/layers/spatial-evaluation.ts'
import type { Composition } from '../document/records/document-types.ts'
import type { EffectInstance, Layer, Transform } from '../document/records/layer-types.ts'
import type { AnimatedProperty, FormulaModifier } from '../document/records/property-types.ts'
import type { PropertyValue } from '../document/records/value-types.ts'
import { compileFormula } from './compile-formula.ts'
import { installFormulas } from './install-formulas.ts'
import { runFormula } from './run-formula.ts'

/**
 * The id is the name in lower case, "Radius" becoming `radius`, and has to match the keys under
 * which `blur` stores its values. Whatever `more` holds wins over the default of 0.
 */
const param = (type: EffectParamDefinition['type'], name: string, more: Partial<EffectParamDefinition> = {}) => ({
  id: name.toLowerCase(),
  name,
  type,
  default: 0,
  ...more,
})

beforeAll(() => {
  installSpatialEvaluation()
  installFormulas()
  // The cases below lean on these details: the maximum turns 99 into 50, the alias lets
  // `effect("blur")("size")` read the radius, and the option values make the dropdown store 10 or
  // 20 where formulas count 0 or 1.
  const params = [
    param('number', 'Radius', { aliases: ['Size'], max: 50 }),
    param('checkbox', 'Wrap'),
    param('enum', 'Mode', { options: ['Soft', 'Hard'], optionValues: [10, 20] }),
    param('layer', 'Follow', { default: '' }),
    param('number', 'Direction', { min: -360, max: 360 }),
    param('color', 'Tint', { default: { r: 0, g: 0, b: 0, a: 0.5 } }),
  ]
  registerEffectDefinitions([{ id: 'formula-test-blur', name: 'Blur', category: 'Misc', params, passes: [] }])
})
afterAll(() => setFormulaLanguage(null))

const base = createComposition({ width: 200, height: 100, fps: 30, duration: 10 })

/**
 * The name doubles as the id, so tests can use one word for both, unless `changes` brings another
 * id. The transform is merged key by key, so a test names only the properties that it cares about.
 */
function layer(name: string, changes: Partial<Layer> = {}, transform: Partial<Transform> = {}): Layer {
  const made = createLayer('solid', base, { name })
  return { ...made, id: name, ...changes, transform: { ...made.transform, ...transform } }
}

const DEEP: Partial<Transform> = {
  position: staticProperty({ x: 10, y: 20, z: 30 }),
  scale: staticProperty({ x: 100, y: 100, z: 100 }),
  anchor: staticProperty({ x: 0, y: 0, z: 0 }),
  orientation: staticProperty({ x: 0, y: 0, z: 0 }),
  xRotation: staticProperty(0),
  yRotation: staticProperty(0),
}

/**
 * Made anew on each call. The mode of 10 is the stored value of "Soft", the first option, and
 * there is no entry for "Follow" until a test adds one.
 */
function blur(): EffectInstance {
  const tint = staticProperty({ r: 0, g: 0, b: 0, a: 0.5 })
  const numbers = { radius: staticProperty(7), wrap: staticProperty(0), direction: staticProperty(0) }
  const params = { ...numbers, mode: staticProperty(10), tint }
  return { id: 'fx', effectId: 'formula-test-blur', enabled: true, params }
}

function formula(expression: string): FormulaModifier {
  return { id: 'abc', type: 'formula', expression }
}

/**
 * Runs linearly between its keys, so expected values can be worked out by hand: `keyed([0, 0], [1,
 * 90])` is 45 at 0.5. The ids come from the times, so two keys at one time would share an id.
 */
const keyed = <T extends PropertyValue>(...values: [time: number, value: T][]): AnimatedProperty<T> => ({
  value: values[0]![1],
  keyframes: values.map(([time, value]) => ({ id: `k${time}`, time, value, easing: 'linear' })),
})

/** Within what rounding does to numbers. */
const about = (value: number | object): unknown =>
  typeof value === 'number'
    ? expect.closeTo(value, 6)
    : Object.fromEntries(Object.entries(value).map(([axis, number]) => [axis, expect.closeTo(number, 6)]))

/** The same composition with a formula on one property. */
function withFormula(comp: Composition, layerId: string, path: string, expression: string): Composition {
  // Many tests share one composition, and the formula is set in place, so it must land on a copy.
  // This also needs the path to resolve to the property inside the clone itself.
  const copy = structuredClone(comp)
  const property = resolvePropertyPath(
    copy.layers.find(({ id }) => id === layerId)!,
    path,
  )!
  property.modifiers = [formula(expression)]
  return copy
}

function evaluate(comp: Composition, layerId: string, path: string, t = 0): PropertyValue {
  const target = comp.layers.find(({ id }) => id === layerId)!
  return evaluateProperty(resolvePropertyPath(target, path)!, t, makeEvaluationContext(comp, target, path))
}

/** What the formula complains about, or the value that it makes. */
function outcome(comp: Composition, layerId: string, path: string, expression: string, t = 0): unknown {
  // Validation comes first because a formula that fails in evaluation leaves the value as it was,
  // which would look like a result. Both steps use the same time.
  const changed = withFormula(comp, layerId, path, expression)
  const target = changed.layers.find(({ id }) => id === layerId)!
  const property = resolvePropertyPath(target, path)!
  const error = validateFormula(property, property.modifiers![0] as FormulaModifier, t, makeEvaluationContext(changed))
  return error ?? evaluate(changed, layerId, path, t)
}

/**
 * Hands its rows back unchanged; it is there for the tuple type, which lets numbers, texts and
 * objects stand in one column.
 */
const table = (...rows: [path: string, expression: string, result: unknown][]) => rows

/**
 * Layers count from 1 in formulas, so A is 1, B is 2 and Space is 3. B turns 90 degrees and moves
 * by 60 and 30 within the first second; A stands still at 30, 40.
 */
const flat = {
  ...base,
  layers: [
    layer(
      'A',
      { effects: [blur()], blendMode: staticProperty('normal') },
      { position: staticProperty({ x: 30, y: 40 }) },
    ),
    layer('B', {}, { rotation: keyed([0, 0], [1, 90]), position: keyed([0, { x: 0, y: 0 }], [1, { x: 60, y: 30 }]) }),
    layer('Space', { threeD: true }, DEEP),
  ],
}

describe('a result', () => {
  // Each row shows how a result is fitted to the type of its property. A number takes the first
  // item of `[1, 2]`, a position spreads a single 5 over both axes, and an opacity of 150 stops at
  // 100. The dropdown holds 10, which is index 0 to the formula, so `value + 1` picks index 1 and
  // stores 20. `[2, 0, 0]` limits red to 1 and keeps the alpha of 0.5 that it leaves out.
  it.each(
    table(
      ['transform.rotation', '[1, 2]', 1],
      ['transform.rotation', '"5"', 5],
      ['transform.rotation', '"abc"', 'Expected a number for the result'],
      ['transform.rotation', '1/0', 'The result is not a finite number'],
      ['transform.rotation', 'null', 'The formula has no result'],
      ['transform.rotation', 'return', 'The formula has no result'],
      ['transform.rotation', 'a b c', '"a" is not defined'],
      ['transform.rotation', '\n(1', 'Line 2: Expected ")"'],
      ['transform.rotation', 'let y = 6\n\n[1, y]', 'Line 3: Expected "]"; end line 1 with a semicolon'],
      [
        'transform.rotation',
        'const p = 1;\nlet q = p\n(q > 0) ? 1 : 2',
        '"q" is not defined; end line 2 with a semicolon',
      ],
      ['transform.rotation', 'if (1)\nnothing', '"nothing" is not defined'],
      ['effects.fx.tint', '"#ff0000"', 'A color needs an [r, g, b, a] array (0 to 1)'],
      ['transform.position', 'thisComp.layer("Space")', 'Name a property of the layer, such as .position'],
      [
        'transform.rotation',
        'thisLayer.color',
        '"color" is not available on a layer, other properties are read with .prop("…")',
      ],
      ['transform.opacity', '150', 100],
      ['transform.position', '5', { x: 5, y: 5 }],
      ['transform.position', 'value + [1, 1]', { x: 31, y: 41 }],
      ['transform.position', '[]', 'Expected a number for the result'],
      ['blendMode', '1', 'dissolve'],
      ['blendMode', '" color BURN "', 'color-burn'],
      ['blendMode', '[1]', 'A dropdown needs a single option index'],
      ['effects.fx.mode', 'value + 1', 20],
      ['effects.fx.mode', '"soft"', 10],
      ['effects.fx.mode', '"nope"', '"nope" is not an option of this dropdown (options: Soft, Hard)'],
      ['effects.fx.wrap', '!value', 1],
      ['effects.fx.wrap', '"yes"', 'A checkbox needs true or false'],
      ['effects.fx.radius', '99', 50],
      // A direction turns on.
      ['effects.fx.direction', '400', 400],
      ['effects.fx.tint', '[2, 0, 0]', { r: 1, g: 0, b: 0, a: 0.5 }],
      ['effects.fx.tint', '[0.5, 0.5]', 'A color needs an [r, g, b, a] array (0 to 1)'],
    ),
  )('for %s of %j is %j', (path, expression, result) => {
    expect(outcome(flat, 'A', path, expression)).toEqual(result)
  })

  it('keeps the depth of a position that it doesn’t name', () => {
    expect(outcome(flat, 'Space', 'transform.position', '[1, 2]')).toEqual({ x: 1, y: 2, z: 30 })
    // A single number fills every axis, the depth included, whereas two numbers leave it at 30.
    expect(outcome(flat, 'Space', 'transform.position', '[7]')).toEqual({ x: 7, y: 7, z: 7 })
  })

  it('that fails leaves the value as it was', () => {
    // Evaluated directly, since `outcome` would give the message and not the value that is left.
    expect(evaluate(withFormula(flat, 'A', 'transform.position', 'nope'), 'A', 'transform.position')).toEqual({
      x: 30,
      y: 40,
    })
  })
})

describe('the document', () => {
  it('holds the layer that a layer control names', () => {
    const fx = blur()
    // The control stores the id of a layer. Here it differs from the name "Leader", so the lookup
    // can't succeed by name.
    const rig = { ...fx, params: { ...fx.params, follow: staticProperty('layer_7') } }
    const leader = { ...layer('Leader', {}, { rotation: staticProperty(30) }), id: 'layer_7' }
    const comp = { ...base, layers: [layer('A', { effects: [rig] }), leader] }
    expect(outcome(comp, 'A', 'transform.rotation', 'thisComp.layer(effect("Blur")("Follow")).rotation')).toBe(30)
  })

  it('finds a layer by the name that is seen, also when a Mac wrote its accents as letters of their own', () => {
    // In NFD the "ö" is an "o" followed by a separate mark, in NFC it is one character. The two
    // strings look alike but aren't equal, so a plain comparison would miss the layer.
    const picture = layer('Größe'.normalize('NFD'), {}, { rotation: staticProperty(30) })
    const comp = { ...base, layers: [layer('A'), picture] }
    const expression = `thisComp.layer("${'Größe'.normalize('NFC')}").rotation`
    expect(outcome(comp, 'A', 'transform.rotation', expression)).toBe(30)
  })

  // All rows are read at 0.5 seconds. There `time * thisComp.fps` is 0.5 * 30 = 15, B stands at 45
  // degrees, and the three ways to reach the radius add up to 7 + 7 + 7 = 21. The sum of
  // components is 30 + 40 + 2. In the last row 15 + 1 + 10 make 26, which needs 0.3333333333 * 30
  // = 9.999999999 to count as frame 10 and not as 9.
  it.each(
    table(
      ['time', 'time * thisComp.fps', 15],
      ['layers', 'thisComp.layer(1).index + thisComp.layer("Space").index * 10', 31],
      ['', 'thisComp.layer(0)', 'Layer 0 was not found'],
      ['', 'thisComp.layer("Nope")', 'Layer "Nope" was not found'],
      ['', 'parent', '"parent" is not defined'],
      ['', 'thisLayer.parent', 'Layer "A" has no parent'],
      ['', 'thisLayer.hasParent ? thisLayer.parent.index : 0', 0],
      ['effects', 'effect(1)(1) + effect("blur")("size") + effect("Blur").param("radius")', 21],
      ['', 'effect("Glow")', 'Effect "Glow" was not found on layer "A"'],
      ['', 'effect(1)("Color")', '"Color" is not a parameter of "Blur"'],
      ['components', 'position.x + position[1] + position.length', 72],
      ['', 'position.z', 'This value has no z component'],
      ['', 'position.foo', '"foo" is not a property of this value'],
      ['', 'orientation', '"orientation" is not defined'],
      ['', 'transform.orientation', '"orientation" is only available on 3D layers ("A" is 2D)'],
      ['other values', 'thisComp.layer("B").rotation', 45],
      ['', 'thisComp.layer("B").rotation.valueAtTime(0.2)', 18],
      ['', 'thisComp.layer("B").rotation.velocity', 90],
      ['', 'thisComp.layer("B").rotation.key(2).time + thisComp.layer("B").rotation.numKeys', 3],
      ['', 'thisComp.layer("B").rotation.key(1.5)', 'Key 1.5 does not exist'],
      ['', 'thisComp.layer("B").prop("transform.rotation").value', 45],
      ['', 'thisLayer.prop("transform.constructor")', 'Prototype paths are not available in formulas'],
      ['', 'thisLayer.prop("transform.rotation.mod.a.b")', "Modifier settings can't be referenced"],
      ['', 'thisLayer.prop("props.nothing")', '"props.nothing" was not found on layer "A"'],
      ['the camera', 'thisComp.activeCamera', 'thisComp has no active camera'],
      ['frames', 'timeToFrames() + framesToTime(30) + timeToFrames(0.3333333333)', 26],
    ),
  )('offers %s %s', (_, expression, result) => {
    const found = outcome(flat, 'A', 'transform.rotation', expression, 0.5)
    // Numbers may be off by rounding, messages have to match to the letter.
    expect(found).toEqual(typeof result === 'number' ? about(result) : result)
  })

  it('offers the keys, loops and speed of the own property', () => {
    const own = (expression: string, t: number) => outcome(flat, 'B', 'transform.rotation', expression, t)
    // A quarter of a second past the last key, the cycle is back at 0.25, so 22.5. `key(1.9)` has
    // to mean the first key, whose value is 0; the second would add 90. Played backwards in the
    // next line, the same moment gives 90 - 22.5 = 67.5.
    expect(own('loopOut() + key(1.9).value', 1.25)).toBeCloseTo(22.5)
    expect(own('loopOut("pingpong")', 1.25)).toBeCloseTo(67.5)
    expect(own('loopOut("often")', 1)).toBe('Loop type must be one of "cycle", "pingpong", "offset", "continue"')
    expect(own('velocity + valueAtTime(0.5)', 0.5)).toBeCloseTo(135)
    // What sets out with the film already faces its way in the first frame.
    expect(own('velocity', 0)).toBeCloseTo(90)
    expect(outcome(flat, 'A', 'transform.rotation', 'thisComp.layer("B").rotation.velocity', 0)).toBeCloseTo(90)
    // Sits on the point that B turns around, so B's rotation adds nothing and only its 60 per
    // second along x is left. At the last key that speed still holds, and just after it there is
    // none.
    const onBoard = layer('Turret', { parentId: 'B' }, { position: staticProperty({ x: 0, y: 0 }) })
    const crew = { ...flat, layers: [...flat.layers, onBoard] }
    const speeds = [0, 0.5, 1, 1.1].map((t) => outcome(crew, 'Turret', 'transform.opacity', 'position.velocity.x', t))
    expect(speeds).toEqual([60, 60, 60, 0].map((speed) => expect.closeTo(speed)))
    // At 10 steps per second, 0.25 falls back to 0.2. The value has to follow: 0.2 + 18 * 10 =
    // 180.2, where the value at 0.25 would have given 225.2.
    expect(own('posterizeTime(10); time + value * 10', 0.25)).toBeCloseTo(180.2)
    expect(own('posterizeTime(0); time', 0.25)).toBe(0.25)
  })

  it('gives keyframes where formulas read each other in a circle', () => {
    // Reading itself, the formula gets the keyframed 0, and 0 + 1 is 1.
    expect(outcome(flat, 'A', 'transform.rotation', 'thisLayer.prop("transform.rotation") + 1')).toBe(1)
    const first = withFormula(flat, 'A', 'transform.rotation', 'thisComp.layer("B").rotation + 1')
    const both = withFormula(first, 'B', 'transform.rotation', 'thisComp.layer("A").rotation + 10')
    // Both come to 11 on different ways. From A, B reads A's plain 0 and makes 10, to which A adds
    // 1. From B, A reads B's plain 0 and makes 1, to which B adds 10.
    expect(evaluate(both, 'A', 'transform.rotation')).toBe(11)
    expect(evaluate(both, 'B', 'transform.rotation')).toBe(11)
  })

  it('survives any time that a formula asks for', () => {
    const comp = withFormula(flat, 'B', 'transform.rotation', 'loopOut() + wiggle(1, 1)')
    for (const time of ['1/0', '-1/0', '0/0', '1e300']) {
      // Both branches give 1, so whatever number or NaN the read comes to is accepted, and only an
      // error or a crash shows.
      const read = (path: string) => `Boolean(thisComp.layer("B").prop("${path}").valueAtTime(${time})) ? 1 : 1`
      expect(outcome(comp, 'A', 'transform.rotation', read('transform.rotation'))).toBe(1)
      expect(outcome(comp, 'A', 'transform.rotation', read('transform.position'))).toBe(1)
    }
  })
})

it('has a hull enclose its layers as they are in their own composition', () => {
  const shape = createLayer('shape', base)
  const hull = createLayer('convexHull', base)
  if (shape.props.type !== 'shape' || hull.props.type !== 'convexHull') throw new Error('No shapes')
  shape.props.shape.size.modifiers = [formula('[thisComp.width, 20]')]
  hull.props.shape.layerIds = [shape.id]
  // Without a stroke the hull is just as large as the shape, whose formula makes it 200 by 20. The
  // 200 is the width of the composition, so the formula must have been evaluated in it.
  hull.props.shape.strokeWidth = staticProperty(0)
  const comp = { ...base, layers: [hull, shape] }
  expect(layerContentBox(hull, comp, { compositions: [comp] }, 0).size).toEqual({ x: 200, y: 20 })
})

describe('chance', () => {
  const at = (expression: string, t = 0) => outcome(flat, 'A', 'transform.rotation', expression, t)

  it('is the same at the same frame', () => {
    // Pinned to the digit, so a change of the seed or the generator is noticed even if results
    // stay repeatable.
    expect(at('random()')).toBe(0.20414451137185097)
    // A second draw within one run goes on in the sequence and doesn't repeat the first.
    expect(at('let first = random(); random() == first ? 1 : 0')).toBe(0)
    expect(at('random(5, 6)', 1)).not.toBe(at('random(5, 6)', 2))
    // With `true` the seed alone decides, so two different times give the same number.
    expect(at('seedRandom(5, true); random()', 1)).toBe(at('seedRandom(5, true); random()', 2))
    // With a limit of 0 the second component can only be 0, and the length of the other array adds
    // 2.
    expect(at('random([10, 0])[1] + random([1, 2], 3).length')).toBe(2)
  })

  it('moves values evenly', () => {
    expect(at('noise(0)')).toBe(0)
    // Neither an amplitude of 0 nor a frequency of 0 may move the value, which is 0 here.
    expect(at('wiggle(0, 50) + wiggle(2, 0)')).toBe(0)
    expect(Math.abs(at('wiggle(2, 10, 3)', 0.3) as number)).toBeGreaterThan(0)
    expect(outcome(flat, 'A', 'effects.fx.tint', 'wiggle(3, 0.5)[3]', 0.3)).toContain('A color needs')
    // The line before shows that the fourth component is a single number, too little for a color.
    // Put in as the alpha, it is still 0.5, so the wiggle leaves the alpha alone.
    expect(outcome(flat, 'A', 'effects.fx.tint', '[1, 1, 1, wiggle(3, 0.5)[3]]', 0.3)).toMatchObject({ a: 0.5 })
  })

  it('moves evenly on a way through noise that ends where it began', () => {
    // 101 points on a closed circle: step 50 is half way round, and step 100 is back at the start.
    // Some coordinates enter the text with an exponent, as the sine of π does, about 1.2e-16, so
    // the formula has to read such numbers.
    const around = Array.from({ length: 101 }, (_, step) => {
      const angle = (step / 50) * Math.PI
      return at(`noise([${Math.cos(angle)}, ${Math.sin(angle)}, ${Math.sin(angle)}])`) as number
    })
    expect(around[100]).toBeCloseTo(around[0]!)
    // Constant noise would pass the other two checks, so it also has to vary by more than 0.5.
    expect(Math.max(...around) - Math.min(...around)).toBeGreaterThan(0.5)
    // After `slice(1)` the index points to the point before, so each value is compared with its
    // neighbour.
    expect(Math.max(...around.slice(1).map((value, index) => Math.abs(value - around[index]!)))).toBeLessThan(0.25)
  })
})

describe('a layer with a parent', () => {
  // The changes go to both layers, so `threeD` puts parent and child in space together. Space
  // stays outside the pair, at index 3, to read the child from there.
  const child = (parent: Partial<Transform>, own: Partial<Transform>, changes: Partial<Layer> = {}) => ({
    ...base,
    layers: [
      layer('Child', { parentId: 'Parent', ...changes }, own),
      layer('Parent', changes, parent),
      flat.layers[2]!,
    ],
  })

  it('shows its place in the composition, and stores it in its parent’s space', () => {
    const comp = child(
      {
        position: staticProperty({ x: 100, y: 0 }),
        rotation: staticProperty(90),
        scale: staticProperty({ x: 200, y: 200 }),
      },
      {
        position: staticProperty({ x: 10, y: 0 }),
        rotation: staticProperty(370),
        scale: staticProperty({ x: 50, y: 50 }),
      },
    )
    // Read through an opacity, which stops at 100, so the expressions bring their results below
    // that. The parent doubles the child's 10, 0 and turns it by 90 degrees to 0, 20, which lands
    // at 100, 20: 100 / 2 + 20 is 70. The rotation is 370 + 90 = 460, less 400 is 60.
    const read = (expression: string) => outcome(comp, 'Child', 'transform.opacity', expression)
    expect(read('position.x / 2 + position.y')).toBeCloseTo(70)
    expect(read('rotation - 400')).toBeCloseTo(60)
    expect(read('scale.x')).toBeCloseTo(100)
    expect(read('rotation.localValue - 300')).toBe(70)
    const store = (path: string, expression: string) => outcome(comp, 'Child', path, expression)
    // The formula sees 460 and the parent's 90 are taken off again. The full turn has to survive:
    // 370, not 10.
    expect(store('transform.rotation', 'value')).toBeCloseTo(370)
    expect(store('transform.rotation', 'value + 720')).toBeCloseTo(1090)
    expect(store('transform.scale', '[100, 50]')).toEqual({ x: expect.closeTo(50), y: expect.closeTo(25) })
    // The way back: 100, 40 is 0, 40 from the parent, turned back by 90 degrees 40, 0, and halved
    // 20, 0.
    expect(store('transform.position', '[100, 40]')).toEqual({ x: expect.closeTo(20), y: expect.closeTo(0) })
  })

  it('says why a collapsed parent can’t be undone', () => {
    // A scale of zero can't be divided out again, so no own value of the child would show what the
    // formula asks for.
    const comp = child({ scale: staticProperty({ x: 0, y: 0 }) }, {})
    const reason = 'Cannot bake the parenting of layer "Child": a parent is scaled to zero'
    expect(outcome(comp, 'Child', 'transform.scale', 'value')).toBe(reason)
  })

  it('keeps its turns in space', () => {
    const turned = { ...DEEP, orientation: staticProperty({ x: 20, y: 30, z: 40 }), rotation: staticProperty(15) }
    const own = { ...turned, yRotation: staticProperty(400), xRotation: staticProperty(-200) }
    const comp = child(turned, own, { threeD: true })
    // With `value` as the formula, each property goes out to the composition and back into the
    // parent's space, and must arrive unchanged. That includes the 400 and -200 degrees, which lie
    // outside a single turn.
    for (const key of ['position', 'orientation', 'rotation', 'xRotation', 'yRotation', 'scale'] as const) {
      const found = outcome(comp, 'Child', `transform.${key}`, 'value')
      expect(found).toEqual(about(comp.layers[0]!.transform[key]!.value))
    }
    // Uneven scaling of the parent slants the axes of a turned child, and position, rotation and
    // scale can't express that.
    const sheared = child({ ...DEEP, scale: staticProperty({ x: 100, y: 300, z: 100 }) }, own, { threeD: true })
    expect(outcome(sheared, 'Child', 'transform.scale', 'value')).toContain('its world axes are sheared')
  })

  it.each([false, true])('turns on with its parent, turn by turn, in space: %s', (threeD) => {
    const turning = keyed<number>([0, 0], [1, 720])
    const flatOrDeep = threeD ? DEEP : {}
    const comp = child({ ...flatOrDeep, rotation: turning }, { ...flatOrDeep, rotation: turning }, { threeD })
    for (const t of [0.1, 0.3, 0.6, 0.9]) {
      // Child and parent both turn by 720 a second, which adds up to 1440, and half of it is 720
      // again. Any turn that got lost would be missing here, as at 0.9, where 648 is expected.
      expect(outcome(comp, 'Space', 'transform.rotation', 'thisComp.layer("Child").rotation / 2', t)).toBeCloseTo(
        720 * t,
      )
      // In the child's own space only its own turning is left: at 0.3 that is 216 + 5 = 221.
      expect(outcome(comp, 'Child', 'transform.rotation', 'value + 5', t)).toBeCloseTo(720 * t + 5)
    }
  })

  it.each([
    [-100, 100, 100],
    [100, -100, 100],
    [-60, -60, 60],
    [100, 100, 100],
    [100, 100, -100],
    [-100, -100, -100],
  ])('lets others turn evenly with it, also in a parent that is mirrored: scale %d, %d, %d', (x, y, z) => {
    // The flat case tests `rotation` without depth; the others turn about one axis each in space.
    for (const key of ['flat', 'rotation', 'xRotation', 'yRotation'] as const) {
      const threeD = key !== 'flat'
      const name = threeD ? key : 'rotation'
      const flatOrDeep = threeD ? DEEP : {}
      const parent = { ...flatOrDeep, scale: staticProperty({ x, y, ...(threeD && { z }) }) }
      // 1800 degrees a second over 50 frames make 36 degrees from each frame to the next.
      const turning = { [name]: keyed<number>([0, 0], [1, 1800]) }
      const rolling = child(parent, { ...flatOrDeep, ...turning }, { threeD })
      const carried = child({ ...parent, ...turning }, flatOrDeep, { threeD })
      const still = child(parent, structuredClone(flatOrDeep), { threeD })
      // The same motion in three ways: keys on the child, keys on the parent, and a formula on the
      // child.
      for (const comp of [rolling, carried, withFormula(still, 'Child', `transform.${name}`, 'time * 1800')]) {
        const turnAt = (frame: number) =>
          outcome(comp, 'Space', 'transform.rotation', `thisComp.layer("Child").${name}`, frame / 50) as number
        for (let frame = 0; frame < 50; frame++) {
          // Mirroring may reverse the direction, so only the size of the step counts. A jump by a
          // full or half turn between two frames would show at once.
          expect(Math.abs(turnAt(frame + 1) - turnAt(frame))).toBeCloseTo(36)
        }
      }
    }
  })

  it('comes to an end when each of a long chain has formulas, or the chain is a circle', () => {
    const names = Array.from({ length: 12 }, (_, index) => `L${index}`)
    const rigged = names.map((name, index) => {
      // Each layer hangs on the next one, and the last has no parent.
      const made = layer(name, { parentId: names[index + 1] ?? null })
      const { position, rotation, scale } = structuredClone(made.transform)
      // Three formulas on each layer: if each of them worked out its parent's three afresh, the
      // work would triple with every layer, up to 3^12 = 531,441 for twelve.
      for (const property of [position, rotation, scale]) property.modifiers = [formula('value')]
      return { ...made, transform: { ...made.transform, position, rotation, scale } }
    })
    const comp = { ...base, layers: [...rigged, flat.layers[0]!] }
    expect(evaluate(comp, 'L0', 'transform.rotation')).toBeCloseTo(0)
    // One less than 100, so that a value cut off at the maximum of the opacity can't pass for the
    // right one.
    expect(outcome(comp, 'A', 'transform.opacity', 'thisComp.layer("L0").scale[0] - 1')).toBeCloseTo(99)
    // The remainder closes the circle: L0 hangs on L1, L1 on L2, and L2 on L0.
    const circle = rigged.slice(0, 3).map((each, index) => ({ ...each, parentId: names[(index + 1) % 3]! }))
    expect(outcome({ ...base, layers: circle }, 'L0', 'transform.rotation', '1')).toContain('Cannot bake the parenting')
  })
})

describe('places', () => {
  const at = (expression: string, id = 'A') => outcome(flat, id, 'transform.position', expression)

  it('are converted between layers and the composition', () => {
    // A stands at 30, 40 and is neither turned nor scaled, so its own 1, 2 lies at 31, 42.
    expect(at('toComp([1, 2])')).toEqual({ x: 31, y: 42 })
    expect(at('thisComp.layer("A").fromComp([31, 42])', 'B')).toEqual({ x: 1, y: 2 })
    expect(at('toComp([1, 2, 3])')).toBe('Coordinate conversion needs a finite [x, y] point')
    expect(at('toComp([1, 2], 0/0)')).toBe('Coordinate conversion needs a finite time')
    expect(at('toWorld([1, 2, 3])', 'Space')).toEqual({ x: 11, y: 22, z: 33 })
    expect(at('fromWorld(toWorld([1, 2, 3]))', 'Space')).toEqual({ x: 1, y: 2, z: 3 })
    // The point comes back with two components, so the position keeps its depth of 30.
    expect(at('fromComp(toComp([5, 6]))', 'Space')).toEqual({ x: expect.closeTo(5), y: expect.closeTo(6), z: 30 })
  })

  it('in space are seen through the camera from flat layers', () => {
    // About 277.8. Space lies 90 and 30 from the middle of the composition and 30 deep, so both
    // distances shrink by 277.8 / 307.8, about 0.9, which puts it near 18.8, 22.9. No camera layer
    // is needed for that.
    const zoom = (50 * 200) / 36
    const seen = {
      x: expect.closeTo(100 - (90 * zoom) / (zoom + 30)),
      y: expect.closeTo(50 - (30 * zoom) / (zoom + 30)),
    }
    expect(at('thisComp.layer("Space").position')).toEqual(seen)
    const camera = { ...createLayer('camera', base, { name: 'Camera' }), id: 'Camera' }
    const comp = { ...flat, layers: [...flat.layers, camera] }
    expect(outcome(comp, 'A', 'transform.position', 'thisComp.activeCamera.toComp([100, 50, 0])')).toEqual({
      x: 100,
      y: 50,
    })
    expect(outcome(comp, 'A', 'transform.position', 'thisComp.layer("Camera").fromComp')).toBe(
      'A camera has no surface to convert comp points onto',
    )
  })
})

describe('formulas that set off others', () => {
  const [position, opacity, rotation] = ['transform.position', 'transform.opacity', 'transform.rotation']
  const pair = { ...base, layers: [layer('A', {}, { opacity: staticProperty(30) }), layer('B')] }

  it('pay for each property that they read', () => {
    // Eight doublings make 256 references, and 100 rounds read 25,600 of them. The loop alone is
    // short, so the limit is reached only because the reads count.
    const many = 'let a = [rotation]; for (let i = 0; i < 8; i++) a = a.concat(a);'
    expect(outcome(pair, 'A', opacity, `${many} for (let i = 0; i < 100; i++) a * 2; 1`)).toBe(
      'Formula execution limit exceeded',
    )
  })

  it('end in a circle also when their results are bare references', () => {
    const circle = withFormula(pair, 'B', opacity, 'thisComp.layer("A").opacity')
    // B gives back the bare reference to A, which closes the circle, so A's plain 30 comes out.
    expect(outcome(circle, 'A', opacity, 'thisComp.layer("B").opacity')).toBe(30)
    expect(outcome(pair, 'A', 'transform.scale', '[scale, scale]')).toEqual({ x: 100, y: 100 })
  })

  /** Layers that follow the next one each; the last one leads. */
  function chain(length: number, path: string, expression: string, leader: AnimatedProperty, parented = false) {
    const layers = Array.from({ length: length + 1 }, (_, index) => {
      const made = layer(`L${index}`, { parentId: parented && index < length ? `L${index + 1}` : null })
      const key = path.split('.')[1] as keyof Transform
      // Followers start out with the leader's value, so one whose formula fails shows that value.
      const property = index < length ? { ...staticProperty(leader.value), modifiers: [formula(expression)] } : leader
      return { ...made, transform: { ...made.transform, [key]: property } }
    })
    return { ...base, layers }
  }

  // `index` counts from 1: in L0 it is 1, so `index + 1` finds the second layer, L1.
  const next = 'thisComp.layer(index + 1)'
  const atCorner = staticProperty({ x: 10, y: 20 })

  /** Calls it before each formula, until formulas are installed again. */
  function watchFormulas(onRun: () => void) {
    // Passes everything on to the real function, so results stay the same while runs are watched.
    const run: typeof runFormula = (...request) => {
      onRun()
      return runFormula(...request)
    }
    setFormulaLanguage({ runFormula: run, compileFormula })
  }

  it('follow each other through 400 layers for little more than a run each', () => {
    let runs = 0
    watchFormulas(() => runs++)
    const comp = chain(400, rotation, `${next}.rotation + 1`, staticProperty(0))
    // Each of the 400 followers adds 1 to the leader's 0.
    expect(evaluate(comp, 'L0', rotation)).toBe(400)
    expect(runs).toBeLessThan(1000)
    runs = 0
    // The last layer of the frame is L0, the first of the composition. Its 400 degrees show in the
    // matrix as the cosine of 40, and the whole frame takes just one run per formula.
    const first = evaluateCompFrame(comp, 0).layers.at(-1)!
    installFormulas()
    expect(first.matrix[0]).toBeCloseTo(Math.cos((400 * Math.PI) / 180))
    expect(runs).toBe(400)
  })

  it.each([
    `${next}.position + [1, 0]`,
    `${'['.repeat(14)}${next}.position + [1, 0]${']'.repeat(14)}`,
    `const f = n => { if (n) { return f(n - 1) } return ${next}.position + [1, 0] }; f(20)`,
    `[1].map(a => [2].map(b => [3].map(c => ${next}.position + [1, 0])[0])[0])[0]`,
  ])('leave room on the stack, whatever they nest: %s', (text) => {
    let deepest = 0
    // Copies the settings to put them back later. The explicit undefined matters: without it, a
    // hook that wasn't set before would stay in place after the test.
    const settings = Object.assign({ prepareStackTrace: undefined }, Error)
    // V8 calls this hook for `stack`, which then holds the number of calls and no text. The limit
    // is lifted as well, since by default only ten calls are collected.
    Error.prepareStackTrace = (_, calls) => calls.length
    Error.stackTraceLimit = Infinity
    watchFormulas(() => (deepest = Math.max(deepest, Number(new Error().stack))))
    const first = evaluate(chain(150, position, text, atCorner), 'L0', position)
    Object.assign(Error, settings)
    installFormulas()
    // The leader's 10 plus 1 from each of 150 followers.
    expect(first).toMatchObject({ x: 160 })
    // Makes sure that the measuring took place and that the formulas really were nested.
    expect(deepest).toBeGreaterThan(400)
    // Calls. The stack of a worker ends at about 3,300, and the last formula needs some, too.
    expect(deepest).toBeLessThan(2000)
  })

  it('give up together, and say so, when they set off too much', () => {
    const all =
      'let sum = 0; for (let i = 1; i < 300; i++) sum += thisComp.layer(index + 1).rotation.valueAtTime(i); sum'
    const comp = chain(30, rotation, all, staticProperty(1))
    // Each follower reads the next at 299 times, and each of those reads would do the same, so the
    // work multiplies at every one of the 30 layers.
    expect(outcome(comp, 'L0', rotation, all)).toBe('Formula evaluation depth limit exceeded')
    // The failed formula leaves the plain value of 1 in place.
    expect(evaluate(comp, 'L0', rotation)).toBe(1)
    // L29 reads only the leader, which has no formula, so its 299 reads of 1 add up.
    expect(evaluate(comp, 'L29', rotation)).toBe(299)
  })

  it('fail one by one below a collapsed parent', () => {
    const follow = 'thisLayer.parent.rotation'
    const collapsed = chain(40, rotation, follow, staticProperty(0), true)
    // Every follower is a descendant of this layer, so none of them can have a result converted
    // into its parent's space.
    collapsed.layers.at(-1)!.transform.scale = staticProperty({ x: 0, y: 0 })
    expect(outcome(collapsed, 'L0', rotation, follow)).toContain('Cannot bake the parenting')
  })
})

it('finds the earlier piece of a cut layer at earlier times, wherever the later one went', () => {
  // Both pieces bear the same name and cut group; id, position and radius tell them apart.
  const piece = (id: string, x: number, radius: number, changes: Partial<Layer>) => {
    const effects = [{ ...blur(), id: `fx ${id}` }]
    effects[0]!.params = { ...effects[0]!.params, radius: staticProperty(radius) }
    return layer('Leader', { id, cutGroup: 'cut', effects, ...changes }, { position: staticProperty({ x, y: 0 }) })
  }
  // The later piece comes first in the list, so the order of layers alone would give the wrong one
  // for 1.5 seconds.
  const pieces = [piece('later', 90, 2, { inPoint: 2 }), piece('earlier', 10, 1, { inPoint: 1, outPoint: 2 })]
  const comp = { ...base, layers: [layer('A'), ...pieces] }
  const leader = 'thisComp.layer("Leader")'
  // Read at 2 seconds, where the later piece starts, so `time - 0.5` falls into the earlier one:
  // 10 instead of 90, and 90 - 10 = 80 between the two. Time 0 is before both and gets the earlier
  // piece. The jump from 10 to 90 at the cut doesn't count as speed.
  for (const [expression, expected] of [
    [`${leader}.position.valueAtTime(time - 0.5)[0]`, 10],
    [`${leader}.effect("Blur")("Radius").valueAtTime(time - 0.5)`, 1],
    [`${leader}.toComp([0, 0], time)[0] - ${leader}.toComp([0, 0], time - 0.5)[0]`, 80],
    [`${leader}.position.valueAtTime(0)[0]`, 10],
    // A number means just that layer.
    ['thisComp.layer(2).position.valueAtTime(time - 0.5)[0]', 90],
    [`${leader}.position.velocity[0]`, 0],
  ] as const) {
    expect(outcome(comp, 'A', 'transform.rotation', expression, 2)).toBeCloseTo(expected)
  }
})
