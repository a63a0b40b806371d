import { useState } from 'react'
import { createStore } from '../../../base/observable-store.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { activeSnapTargets } from '../../state/actions/view-options.ts'
import { getActiveComp } from '../../state/document-lookups.ts'
import type { Guide, SnapTargetSet } from '../../state/editor-store-types.ts'
import { editorStore } from '../../state/editor-store.ts'
import { type PointSnap, snapPoint } from '../snapping/snap-engine.ts'
import { findSnapTargets, type SnapTargets } from '../snapping/snap-targets.ts'
import { ownOutlines, type PathSnapContext } from './own-outlines.ts'

export interface ToolSnapOptions {
  /** Layers that are no targets, as they are being drawn. */
  excludedLayerIds?: readonly string[]
  /** The point moves along this alone, in the composition. */
  direction?: Vec2 | null
  context?: PathSnapContext | null
}

/** What a point has snapped to. It shows only while the targets and guides are still those it was found with. */
interface ShownSnap {
  snap: PointSnap | null
  targets: SnapTargetSet | null
  guides: Record<string, readonly Guide[]> | null
}

const NOTHING: ShownSnap = { snap: null, targets: null, guides: null }
const NO_GUIDES: readonly Guide[] = []

/** Snaps the points that a drawing tool places. `ToolSnapIndicators` draws what they have snapped to. */
export class ToolSnapper {
  readonly shown = createStore<ShownSnap>(NOTHING)
  #found: { facts: readonly unknown[]; targets: SnapTargets } | null = null

  /** Answers where the point goes; `scale` is that of the view. */
  snap(point: Vec2, scale: number, { excludedLayerIds = [], direction, context }: ToolSnapOptions = {}): Vec2 {
    const state = editorStore.getState()
    const comp = getActiveComp(state.project)
    if (!state.snappingEnabled || !comp) {
      this.clear()
      return point
    }
    const set = activeSnapTargets(state)
    const others = this.#targetsOf(comp, set, scale, excludedLayerIds)
    const own = set.paths && context ? ownOutlines(comp, context, state.currentTime) : []
    const targets = own.length > 0 ? { ...others, paths: [...own, ...others.paths] } : others
    const snap = snapPoint(targets, point, direction)
    if (snap.lines.length > 0 || snap.point) this.shown.set({ snap, targets: set, guides: state.guides })
    else this.clear()
    return snap.position
  }

  clear(): void {
    this.shown.set(NOTHING)
  }

  /** While something is drawn the other layers stay as they are, and needn't be looked through for each point. */
  #targetsOf(comp: Composition, targets: SnapTargetSet, scale: number, excluded: readonly string[]): SnapTargets {
    const { project, currentTime: time, guides: allGuides } = editorStore.getState()
    const guides = allGuides[comp.id] ?? NO_GUIDES
    const isOther = ({ id }: Layer) => !excluded.includes(id)
    const { width, height } = comp
    const { assets } = project
    const facts = [comp.id, width, height, assets, targets, scale, time, guides, ...comp.layers.filter(isOther)]
    const known = this.#found
    const isKnown = known?.facts.length === facts.length && facts.every((fact, index) => fact === known.facts[index])
    if (isKnown) return known.targets
    const scene = { composition: comp, project, time, guides, targets, scale, excludedLayerIds: new Set(excluded) }
    const found = findSnapTargets(scene)
    this.#found = { facts, targets: found }
    return found
  }
}

/** One for each surface that is drawn on. */
export function useToolSnapper(): ToolSnapper {
  const [snapper] = useState(() => new ToolSnapper())
  return snapper
}
