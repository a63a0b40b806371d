/*
 * Maps each inspector section to a component whose code is loaded when it is first rendered. Until
 * then the component suspends, so whoever renders an entry needs a Suspense boundary around it.
 */
import { lazy, type ComponentType } from 'react'
import type { InspectorSectionId } from '../../state/dock/dock-panels.ts'
import type { SectionBodyProps } from './section-body.ts'

/**
 * React's lazy expects a module with a default export, but the sections are named exports, so the
 * loaded component is wrapped in such an object. Call this once per section at module level: a
 * lazy component made during rendering would be a new type each time and lose its state.
 */
function section(load: () => Promise<ComponentType<SectionBodyProps>>): ComponentType<SectionBodyProps> {
  return lazy(async () => ({ default: await load() }))
}

/** What the sections hold: one line each. Names and order stand in dock-panels.ts. */
export const INSPECTOR_SECTION_TABLE: Readonly<Record<InspectorSectionId, ComponentType<SectionBodyProps>>> = {
  color: section(async () => (await import('../color-section/color-section.tsx')).ColorSection),
  audio: section(async () => (await import('../audio-section/audio-level-meters.tsx')).AudioSection),
  easing: section(async () => (await import('../easing/easing-panel.tsx')).EasingPanel),
  effects: section(async () => (await import('../effects-browser/effects-browser.tsx')).EffectsBrowser),
  tracking: section(async () => (await import('../tracking/tracking-section.tsx')).TrackingSection),
  rigidbody: section(async () => (await import('../rigid-bodies/rigid-bodies-section.tsx')).RigidBodiesSection),
  boolean: section(async () => (await import('../boolean/boolean-section.tsx')).BooleanSection),
  staggering: section(async () => (await import('../align/staggering-section.tsx')).StaggeringSection),
  align: section(async () => (await import('../align/align-section.tsx')).AlignSection),
  anchor: section(async () => (await import('../align/align-section.tsx')).AnchorSection),
}
