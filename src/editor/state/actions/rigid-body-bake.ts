import { generateId } from '../../../base/ids.ts'
import { evaluateProperty } from '../../../document/evaluation/evaluate-property.ts'
import { makeEvaluationContext } from '../../../document/evaluation/evaluation-context.ts'
import { decomposeMatrix2D } from '../../../document/geometry/affine-2d.ts'
import { staticProperty } from '../../../document/layers/layer-factory.ts'
import { parentMatrix2D } from '../../../document/layers/parent-matrices.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import type { ForceFieldSettings } from '../../../document/records/rigid-body-types.ts'
import { isLayer3D } from '../../../document/records/three-d-switch.ts'
import type { BakedBodyTrack, BakedPose } from '../../../rigid-bodies/baked-tracks.ts'
import { DEFAULT_FORCE_FIELD, isForceFieldNull, readForceField } from '../../../rigid-bodies/rigid-body-settings.ts'
import { changeDocument } from '../document-commit.ts'
import { findComp, findLayer, getActiveComp } from '../document-lookups.ts'
import { type CompPart, trimCompTo, workAreaPart } from '../layers/comp-trimming.ts'
import { copyLayersAsNew } from '../layers/layer-copies.ts'
import { setParenting } from '../layers/parenting.ts'
import { clampProjectLayersToSources } from '../layers/source-range.ts'
import { nextCopyName } from '../names.ts'
import { keyedProperty } from '../properties/sampled-property.ts'
import { getState } from '../store-state.ts'
import { roundToFrame } from '../time-functions.ts'
import { copyRecord } from '../working-copy.ts'
import { insertAndShowComp } from './comp-items.ts'

type FieldGroup = 'wind' | 'vortex' | 'turbulence' | 'magnet'
export type ForceFieldPatch = Partial<Omit<ForceFieldSettings, FieldGroup>> & {
  [Group in FieldGroup]?: Partial<ForceFieldSettings[Group]>
}

interface RigidBodyBakeActions {
  /** For nulls in the composition of the open Rigid Body window, else in the active one. */
  setRigidBodyField: (layerIds: readonly string[], patch: ForceFieldPatch) => void
  /** Writes solved poses into a copy of the composition, which is shown. Null when there was nothing to write. */
  bakeRigidBodySimulation: (compId: string, tracks: readonly BakedBodyTrack[]) => string | null
}

/** A wind without reach would do nothing when it is switched on. */
function patchedField(current: ForceFieldSettings, patch: ForceFieldPatch): ForceFieldSettings {
  const isStartingWind = patch.type === 'wind' && current.type !== 'wind' && current.wind.reach <= 0
  return {
    ...current,
    ...patch,
    wind: { ...current.wind, ...(isStartingWind && { reach: DEFAULT_FORCE_FIELD.wind.reach }), ...patch.wind },
    vortex: { ...current.vortex, ...patch.vortex },
    turbulence: { ...current.turbulence, ...patch.turbulence },
    magnet: { ...current.magnet, ...patch.magnet },
  }
}

function setRigidBodyField(layerIds: readonly string[], patch: ForceFieldPatch) {
  changeDocument(({ project, rigidBodyWindowCompId }) => {
    const comp = rigidBodyWindowCompId === null ? getActiveComp(project) : findComp(project, rigidBodyWindowCompId)
    for (const layerId of layerIds) {
      const layer = findLayer(comp, layerId)
      if (layer && isForceFieldNull(layer)) layer.rigidBodyField = patchedField(readForceField(layer), patch)
    }
  })
}

interface PlacedPose extends BakedPose {
  /** In the simulated composition, and in its copy. */
  sourceTime: number
  time: number
}

const TIME_TOLERANCE = 1e-9

function posesWithin(poses: readonly BakedPose[], { fps }: Composition, part: CompPart): PlacedPose[] {
  return poses.flatMap((pose) => {
    const sourceTime = pose.frame / fps
    const time = roundToFrame(sourceTime - part.start, fps)
    return time < -TIME_TOLERANCE || time > part.duration + TIME_TOLERANCE ? [] : { ...pose, sourceTime, time }
  })
}

/** The layer's scale with that of its parents, whom the copy no longer follows. */
function bakedScale(comp: Composition, layer: Layer, poses: readonly PlacedPose[]): Layer['transform']['scale'] {
  const { scale } = layer.transform
  const context = makeEvaluationContext(comp, layer, 'transform.scale')
  const baked = keyedProperty(poses, ({ sourceTime }) => {
    const own = evaluateProperty(scale, sourceTime, context)
    const parents = parentMatrix2D(comp, layer, sourceTime)
    const { sx, sy } = parents ? decomposeMatrix2D(parents) : { sx: 1, sy: 1 }
    return { ...own, x: own.x * sx, y: own.y * sy }
  })
  const { x, y } = baked.value
  const isSteady = baked.keyframes.every(
    ({ value }) => Math.abs(value.x - x) <= TIME_TOLERANCE && Math.abs(value.y - y) <= TIME_TOLERANCE,
  )
  return isSteady ? staticProperty(baked.value) : baked
}

/** Writes the poses of a layer into its copy; false when none of them fall into the part. */
function bakeLayer(comp: Composition, source: Layer, copy: Layer, poses: readonly PlacedPose[]): boolean {
  if (poses.length === 0 || isLayer3D(copy)) return false
  copy.transform.position = keyedProperty(poses, ({ position }) => ({ x: position.x, y: position.y }))
  copy.transform.rotation = keyedProperty(poses, ({ rotation }) => rotation)
  if (source.parentId) copy.transform.scale = bakedScale(comp, source, poses)
  setParenting(copy, {})
  return true
}

function bakeRigidBodySimulation(compId: string, tracks: readonly BakedBodyTrack[]): string | null {
  const { project, workAreas } = getState()
  const source = findComp(project, compId)
  if (!source) return null
  const part = workAreaPart(source, workAreas[compId] ?? { start: 0, end: source.duration })
  const { layers, ...settings } = source
  const { layers: copies, newIds } = copyLayersAsNew(layers)
  const name = nextCopyName(
    `${source.name} (Simulated)`,
    project.compositions.map((comp) => comp.name),
  )
  const baked: Composition = { ...copyRecord(settings), id: generateId('comp'), name, layers: copies }
  trimCompTo(baked, project, part, () => true)
  const written = tracks.filter(({ layerId, poses }) => {
    const layer = findLayer(source, layerId)
    const copy = findLayer(baked, newIds.get(layerId))
    return layer && copy ? bakeLayer(source, layer, copy, posesWithin(poses, source, part)) : false
  })
  if (written.length === 0) return null
  for (const copy of copies) if (copy.rigidBody) copy.rigidBody.enabled = false
  changeDocument((draft) => {
    insertAndShowComp(draft, baked, compId)
    draft.rigidBodyWindowCompId = null
    draft.rigidBodySelection = []
    clampProjectLayersToSources(draft.project)
  })
  return baked.id
}

export const rigidBodyBakeActions: RigidBodyBakeActions = { setRigidBodyField, bakeRigidBodySimulation }
