/*
 * Checks that a patch made from two states turns the first into the second, that untouched
 * branches stay the same objects, and that the expected kind of patch is chosen. Most tests go
 * through `sent`, which diffs, clones the patch as a message would, and applies it to the state
 * held by the receiver. Identity matters as much as equality here, since the next diff skips
 * whatever is the same object.
 */
import { expect, it } from 'vitest'
import { shiftedList } from '../base/shifted-lists.ts'
import { applyStructuralPatch, diffPlainData } from './structural-patch.ts'

const layers = Array.from({ length: 5 }, (_, index) => ({ id: `layer ${index}`, keys: [{ time: 0, value: index }] }))

/** The next state as the other side gets it: through a message. */
function sent<Value>(previous: Value, next: Value, held: Value = previous): Value {
  // The cloned patch shares no object with `next`, so a part of the result that is identical to
  // one in `held` was kept or moved, not sent.
  return applyStructuralPatch(held, structuredClone(diffPlainData(previous, next))) as Value
}

it('leads to the next state, whatever changed', () => {
  class Settings {
    size = 3
  }
  // Covers removed and added keys, an added `undefined`, swapped elements, 0 against -0, NaN
  // against itself, a list that becomes a record, and `__proto__` as an ordinary key.
  const changes: [unknown, unknown][] = [
    [
      { a: 1, b: 2 },
      { b: 3, c: [] },
    ],
    [
      [1, 2, 3],
      [1, [2], 3, undefined],
    ],
    [{ list: [{ a: 1 }, { b: 2 }] }, { list: [{ b: 2 }, null, { a: 1 }] }],
    [
      { zero: 0, missing: Number.NaN },
      { zero: -0, missing: Number.NaN },
    ],
    [{ a: [1] }, { a: { 0: 1 } }],
    [JSON.parse('{"a":1}'), JSON.parse('{"a":1,"__proto__":{"x":1}}')],
    [JSON.parse('{"__proto__":{"x":1}}'), JSON.parse('{"__proto__":{"x":2}}')],
  ]
  for (const [previous, next] of changes) expect(sent(previous, next)).toEqual(next)
  // Plainly assigning 1 to an inherited `__proto__` would do nothing, so the own key shows that it
  // was defined as data.
  const own = sent<object>({}, JSON.parse('{"__proto__":1}'))
  expect(Object.hasOwn(own, '__proto__')).toBe(true)
  // An instance of a class is no plain record, so it is replaced whole even when its fields are
  // equal.
  expect(diffPlainData({ settings: new Settings() }, { settings: new Settings() })).toMatchObject({
    entries: [['settings', { kind: 'replace' }]],
  })
})

it('names only what changed, and keeps the rest as the objects that they are', () => {
  const project = { name: 'Film', comp: { layers } }
  const held = structuredClone(project)
  const edited = { ...layers[2]!, id: 'renamed' }
  const next = { ...project, comp: { layers: layers.with(2, edited) } }
  const patch = diffPlainData(project, next)
  // Only the new id of one layer travels; its `keys` are the same object before and after, so they
  // are left out.
  expect(JSON.stringify(patch).length).toBeLessThan(250)
  const received = applyStructuralPatch(held, patch) as typeof project
  expect(received).toEqual(next)
  received.comp.layers.forEach((layer, index) => expect(layer === held.comp.layers[index]).toBe(index !== 2))
  expect(received.comp.layers[2]!.keys).toBe(held.comp.layers[2]!.keys)
  expect(diffPlainData(project, project)).toEqual({ kind: 'object', entries: [], removed: [] })
  // Shortening a list needs no entries, as the length alone cuts it.
  expect(diffPlainData(layers, layers.slice(0, 3))).toEqual({ kind: 'array', length: 3, entries: [] })
})

it('moves elements instead of sending them again', () => {
  const held = structuredClone(layers)
  const added = { id: 'new', keys: [] }
  // The first layer moves from index 0 to 5. It is read from the old list, so the new record put
  // at index 0 doesn't get in its way.
  const received = sent(layers, [added, ...layers.slice(1), layers[0]!], held)
  expect(received).toEqual([added, ...layers.slice(1), layers[0]!])
  received.slice(1).forEach((layer) => expect(held).toContain(layer))
})

it('sends long lists that have changed throughout in one piece, but never the branches that they keep', () => {
  const keys = Array.from({ length: 40 }, (_, index) => ({ id: `key ${index}`, time: index, value: { x: index } }))
  const later = keys.map((key) => ({ ...key, time: key.time + 0.5 }))
  // One unchanged record still fits a column, but a second difference or a missing key in one
  // record rules it out. Records that share no branch with their predecessors are replaced
  // together, unless, as in the reversed list, they are known objects that can be named by their
  // old places.
  const cases: [next: object[], kind: string][] = [
    [later, 'column'],
    [later.with(7, keys[7]!), 'column'],
    [later.with(7, { ...later[7]!, id: 'other' }), 'array'],
    [later.map((key, index) => (index === 7 ? { id: key.id, time: key.time } : key)), 'array'],
    [later.map((key) => ({ ...key, value: { x: -1 } })), 'replace'],
    [keys.map((key) => ({ ...key, id: 'renamed' })), 'array'],
    [keys.toReversed(), 'array'],
  ]
  for (const [next, kind] of cases) {
    expect(diffPlainData(keys, next).kind).toBe(kind)
    expect(sent<object[]>(keys, next)).toStrictEqual(next)
  }
  // A column rewrites one number in each record, so the receiver's `value` objects survive.
  expect(sent(keys, later)[3]!.value).toBe(keys[3]!.value)
})

it('sends only the amounts by which a list was shifted, however many moves the other side has missed', () => {
  // These fractions are inexact in binary, so adding one total instead of each amount in turn
  // could change the last digits, which `toStrictEqual` would notice.
  const keys = Array.from({ length: 20 }, (_, index) => ({ id: `key ${index}`, time: index / 29.97 }))
  const moves: (readonly { time: number }[])[] = [keys]
  for (let move = 1; move <= 40; move++) moves.push(shiftedList(moves.at(-1)!, 0.1 * move))
  // Going forward by one or seven moves gives a shift. Forty moves, a step back or a move on
  // another branch fall back to a column, which these 20 records are long enough for.
  const cases: [previous: readonly object[], next: readonly object[], kind: string][] = [
    [keys, moves[1]!, 'shift'],
    [moves[2]!, moves[9]!, 'shift'],
    [keys, moves[40]!, 'column'],
    // Undo, and another move after it.
    [moves[9]!, moves[2]!, 'column'],
    [moves[3]!, shiftedList(moves[2]!, 5), 'column'],
  ]
  for (const [previous, next, kind] of cases) {
    expect(diffPlainData(previous, next).kind).toBe(kind)
    expect(sent(previous, next)).toStrictEqual(next)
  }
})
