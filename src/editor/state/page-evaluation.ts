import { setEvaluationAssets, setEvaluationCompositions } from '../../document/evaluation/evaluation-context.ts'
import type { Project } from '../../document/records/document-types.ts'
import { getState, subscribe } from './store-state.ts'

function evaluateWithin(project: Project | null) {
  setEvaluationAssets(project?.assets)
  setEvaluationCompositions(project?.compositions)
}

/**
 * Lets boxes, outlines and values on the page find the open project's media and layers, as frames do. Call it before
 * anything shows them. Returns the function that ends it.
 */
export function followOpenProject(): () => void {
  evaluateWithin(getState().project)
  const unsubscribe = subscribe(({ project }) => evaluateWithin(project))
  return () => {
    unsubscribe()
    evaluateWithin(null)
  }
}
