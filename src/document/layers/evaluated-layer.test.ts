/*
 * Checks that a layer whose formulas and links were replaced by their results looks and measures
 * the same away from its composition. A fake formula language answers with the composition's width
 * plus the whole seconds, so evaluating in the wrong composition changes the value. Each test
 * installs it globally, and it is removed again afterwards. The shared shape combines a driven
 * size, a stroke width linked to another layer and an effect with one driven parameter.
 */
import { afterEach, describe, expect, it } from 'vitest'
import { setFormulaLanguage } from '../evaluation/evaluation-context.ts'
import type { EffectInstance, Layer, LayerType } from '../records/layer-types.ts'
import type { AnimatedProperty, Keyframe } from '../records/property-types.ts'
import type { PropertyValue } from '../records/value-types.ts'
import { linkedTo } from '../testing/linked-property.ts'
import { captureTextStyle } from '../text/style-snapshots.ts'
import { layerContentBox } from './content-box.ts'
import { evaluatedLayer } from './evaluated-layer.ts'
import { layerLocalBounds } from './layer-bounds.ts'
import { createComposition, createLayer, staticProperty, vec2 } from './layer-factory.ts'
import { evaluateLayerRenderState } from './layer-render-state.ts'

const empty = createComposition({ width: 200, height: 100, duration: 10 })
/**
 * A formula left in the copy would give 8 here at one second, not the 201 of the layer's own
 * composition.
 */
const elsewhere = createComposition({ width: 7, height: 7, duration: 10 })
const layer = (type: LayerType): Layer => ({ ...createLayer(type, empty), id: type, inPoint: 0, outPoint: 10 })

/** A value that its composition's width decides, and the time in whole seconds. */
function formula<T extends PropertyValue>(value: T, keyframes: Keyframe<T>[] = []): AnimatedProperty<T> {
  return { value, keyframes, modifiers: [{ id: 'formula', type: 'formula', expression: '' }] }
}
function installWidthFormula() {
  setFormulaLanguage({
    runFormula: (value, t, _property, _modifier, { comp }) => {
      // At 1.5 seconds in a width of 200 this is 201, for a vector 201 by 10; it changes at whole
      // seconds.
      const result = comp!.width + Math.floor(t)
      return typeof value === 'number' ? result : vec2(result, 10)
    },
    compileFormula: () => ({ ok: true, body: null }),
  })
}
afterEach(() => setFormulaLanguage(null))

function drivenShape() {
  const shape = layer('shape')
  if (shape.props.type !== 'shape') throw new Error('Not a shape')
  shape.props.shape.size = formula(vec2(1))
  shape.props.shape.strokeWidth = linkedTo('solid', 'transform.opacity')
  const params = { amount: formula(0), steady: staticProperty(3) }
  shape.effects = [{ id: 'effect', effectId: 'any', enabled: true, params } satisfies EffectInstance]
  // The solid has to be in the list, because the stroke width links to its opacity.
  return { shape, comp: { ...empty, layers: [shape, layer('solid')] } }
}

describe('an evaluated layer', () => {
  it('looks in any composition as the layer does in its own', () => {
    installWidthFormula()
    const { shape, comp } = drivenShape()
    const text = layer('text')
    if (text.props.type !== 'text') throw new Error('Not a text')
    const props = text.props.text
    const key = <T extends PropertyValue>(value: T): Keyframe<T> => ({ id: 'key', time: 0, value, easing: 'hold' })
    Object.assign(props, { content: { value: '', keyframes: [key('a')] }, letterSpacing: formula(1, [key(2)]) })
    // The style stored for the content's key says 5, while the letter spacing is keyed and driven.
    // The copy must keep one key holding the result, or the style would take precedence over it.
    props.styleStates = { key: { ...captureTextStyle(props), letterSpacing: 5 } }
    for (const driven of [shape, text]) {
      const { values, effects } = evaluateLayerRenderState(comp, driven, 1)
      const copy = evaluateLayerRenderState(elsewhere, evaluatedLayer(driven, comp, 1), 1)
      expect(copy).toMatchObject({ values, effects })
    }
  })

  it('is the same record as long as its values are, and the layer itself without modifiers', () => {
    installWidthFormula()
    const { shape, comp } = drivenShape()
    const first = evaluatedLayer(shape, comp, 1)
    // Both times floor to the same second, so the values agree and the remembered copy comes back.
    expect(evaluatedLayer(shape, comp, 1.5)).toBe(first)
    expect(evaluatedLayer(shape, comp, 2)).not.toBe(first)
    // The spread shares the props object, and copies are remembered by that record, so two
    // different layers get the same evaluated props.
    const turned = { ...shape, transform: { ...shape.transform, rotation: formula(0) } }
    expect(evaluatedLayer(turned, comp, 2).props).toBe(evaluatedLayer(shape, comp, 2).props)
    // The rotation still has its formula, but the transform is not evaluated, so this layer counts
    // as having no modifiers.
    const plain = { ...turned, props: layer('shape').props, effects: [] }
    expect(evaluatedLayer(plain, comp, 1)).toBe(plain)
  })

  it('is what the boxes of a layer enclose', () => {
    installWidthFormula()
    const { shape, comp } = drivenShape()
    // The stroke adds 100 to each side length of the content box, 201 + 100 by 10 + 100; the local
    // bounds leave it out.
    expect(layerContentBox(shape, comp, {}, 1).size).toEqual({ x: 301, y: 110 })
    expect(layerLocalBounds(comp, {}, shape, 1)!.size).toEqual({ x: 201, y: 10 })
  })
})
