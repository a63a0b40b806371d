import type { Steps } from '../../../base/cooperative-tasks.ts'
import {
  evaluatedProject,
  setEvaluationAssets,
  setEvaluationCompositions,
  type EvaluationContext,
} from '../../../document/evaluation/evaluation-context.ts'
import { FrameMemory, withFrameMemory } from '../../../document/evaluation/frame-memory.ts'

type Surroundings = Pick<EvaluationContext, 'compositions' | 'assets'>

function setSurroundings({ compositions, assets }: Surroundings) {
  setEvaluationCompositions(compositions)
  setEvaluationAssets(assets)
}

/** Evaluates with the given document as the thread's evaluation context, which is as before afterwards. */
export function evaluateIn<Result>(surroundings: Surroundings, work: () => Result, memory?: FrameMemory): Result {
  const { compositions, assets } = evaluatedProject
  setSurroundings(surroundings)
  try {
    return withFrameMemory(work, memory)
  } finally {
    setSurroundings({ compositions, assets })
  }
}

/**
 * Runs every step with the given document as the thread's evaluation context. Between the steps the thread has its
 * own context back, because other work may then evaluate other documents. All steps share the matrices of layers.
 */
export function* evaluatedIn<Result>(surroundings: Surroundings, steps: Steps<Result>): Steps<Result> {
  const memory = new FrameMemory()
  const run = <Outcome>(work: () => Outcome): Outcome => evaluateIn(surroundings, work, memory)
  try {
    for (;;) {
      const step = run(() => steps.next())
      if (step.done) return step.value
      yield step.value
    }
  } finally {
    run(() => steps.return(undefined as Result))
  }
}
