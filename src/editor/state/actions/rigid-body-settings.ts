import type {
  RigidBodySettings,
  RigidBodyWalls,
  RigidBodyWorldSettings,
} from '../../../document/records/rigid-body-types.ts'
import { isRigidBodyCandidate, readRigidBody, readRigidBodyWorld } from '../../../rigid-bodies/rigid-body-settings.ts'
import { changeDocument } from '../document-commit.ts'
import { findComp, findLayer, getActiveComp } from '../document-lookups.ts'

export type RigidBodyWorldPatch = Partial<Omit<RigidBodyWorldSettings, 'walls'>> & { walls?: Partial<RigidBodyWalls> }

interface RigidBodySettingActions {
  /** In the composition of the open Rigid Body window, else in the active one. */
  setRigidBody: (layerIds: readonly string[], patch: Partial<RigidBodySettings>) => void
  setRigidBodyWorld: (compId: string, patch: RigidBodyWorldPatch) => void
}

export const rigidBodySettingActions: RigidBodySettingActions = {
  setRigidBody: (layerIds, patch) =>
    changeDocument(({ project, rigidBodyWindowCompId }) => {
      const comp = rigidBodyWindowCompId === null ? getActiveComp(project) : findComp(project, rigidBodyWindowCompId)
      for (const layerId of layerIds) {
        const layer = findLayer(comp, layerId)
        if (layer && isRigidBodyCandidate(layer)) layer.rigidBody = { ...readRigidBody(layer), ...patch }
      }
    }),
  setRigidBodyWorld: (compId, patch) =>
    changeDocument(({ project }) => {
      const comp = findComp(project, compId)
      if (!comp) return
      const world = readRigidBodyWorld(comp)
      comp.rigidBodyWorld = { ...world, ...patch, walls: { ...world.walls, ...patch.walls } }
    }),
}
