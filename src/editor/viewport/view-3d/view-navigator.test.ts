/*
 * Checks the free camera without a canvas: where its moves end, and which label, projection and
 * limits hold afterwards.
 */
import { Vector3 } from 'three'
import { expect, it } from 'vitest'
import { eyeOf, ownDirection, ViewNavigator } from './view-navigator.ts'

// No tick comes between the steps, so 40 is still shown while the pose is already at 57.6.
it('chains steps from where the last one ends, and keeps the distance within its limits', () => {
  const view = new ViewNavigator()
  view.dollyStep(1.2)
  view.dollyStep(1.2)
  expect(view.shown.distance).toBe(40)
  expect(view.tick(performance.now() + 1000)).toBe(false)
  expect(view.shown.distance).toBeCloseTo(40 * 1.44)
  view.dolly(1e9)
  expect(view.shown.distance).toBe(100_000)
})

// After toggleOrtho the projection is the user's choice, so snap doesn't mark it as automatic and
// orbiting keeps it.
it('leaves an orthographic view on orbiting only when a named view had brought it', () => {
  const view = new ViewNavigator()
  view.snap('left')
  view.flip()
  expect([view.label, view.isOrthographic, eyeOf(view.pose).x]).toEqual(['right', true, expect.closeTo(40)])
  view.orbit(5, 0, null)
  expect([view.label, view.isOrthographic]).toEqual(['user', false])
  view.toggleOrtho()
  view.snap('top')
  view.orbit(5, 0, null)
  expect(view.isOrthographic).toBe(true)
})

// Straight down there is no level way ahead, so walk takes the camera's up, here -z.
it('walks level and can look up again after looking straight down, but never tips over', () => {
  const view = new ViewNavigator()
  view.snap('top')
  view.walk(2, 1, 0)
  expect(view.pose.target.distanceTo(new Vector3(1, 0, -2))).toBeCloseTo(0)
  const eye = eyeOf(view.pose)
  for (let step = 0; step < 200; step++) view.look(0, -10)
  expect(ownDirection(view.pose.quaternion, 0, 0, -1).y).toBeGreaterThan(0.98)
  expect(ownDirection(view.pose.quaternion, 0, 1, 0).y).toBeGreaterThan(0)
  expect(eyeOf(view.pose).distanceTo(eye)).toBeCloseTo(0)
})
