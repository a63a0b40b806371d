import { invertLayerMatrix } from '../../../document/geometry/affine-2d.ts'
import { inPlaneAffine } from '../../../document/layers/layer-planes.ts'
import { splitPathIntoObjects } from '../../../document/paths/path-objects.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { Mat4 } from '../../../document/records/geometry-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import type { PathValue } from '../../../document/records/value-types.ts'
import { getActiveComp } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import { layerToCompMatrix, transformPath } from '../../state/layers/layer-paths.ts'
import { type BooleanOperation, combinePaths } from './combine-paths.ts'
import { isTextToTrace, withoutLost } from './convert-to-paths.ts'
import { type BooleanOperand, selectedPathLayers, toBooleanOperand } from './path-operands.ts'
import { type ProgressReporter, runProgressTask, showCommandFailure, showCommandResult } from './progress-task.ts'
import { inReadingOrder } from './reading-order.ts'
import { traceTextByPaint } from './text-tracing.ts'

interface OperationInfo {
  id: BooleanOperation
  label: string
  leastOperands: number
}

export const BOOLEAN_OPERATIONS: readonly OperationInfo[] = [
  { id: 'union', label: 'Union', leastOperands: 1 },
  { id: 'subtract', label: 'Subtract', leastOperands: 2 },
  { id: 'intersect', label: 'Intersect', leastOperands: 2 },
  { id: 'exclude', label: 'Exclude', leastOperands: 2 },
]

/** Why a command can't do its work, in words for the user. */
class Refusal extends Error {}

/** Replaces the selected layers by what their areas give together. Answers how many layers it made. */
export async function runBooleanOperation(operation: OperationInfo): Promise<number> {
  if (selectedPathLayers(editorStore.getState()).length < operation.leastOperands) return 0
  return runProgressTask(operation.label, (reporter) =>
    withFailures('Boolean operation failed', () => combineSelected(operation, reporter)),
  )
}

async function withFailures(text: string, job: () => Promise<number>): Promise<number> {
  try {
    return await job()
  } catch (error) {
    if (error instanceof Refusal) showCommandResult(error.message, 'error')
    else showCommandFailure('boolean-ops', text, error)
    return 0
  }
}

async function combineSelected({ id, label, leastOperands }: OperationInfo, reporter: ProgressReporter) {
  await reporter.step(0.02, 'Converting to paths')
  const operands = await selectedOperands(reporter.slice(0.02, 0.42))
  if (operands.length === 0) throw new Refusal('Nothing in the selection could be converted to a path at this frame')
  if (operands.length < leastOperands) throw new Refusal('That operation needs at least two shapes')
  // The lowest layer is what others are cut out of.
  const reference = id === 'subtract' ? operands.at(-1)! : operands[0]!
  const inOnePlane = operands.map((operand) => pathInPlane(operand, reference.plane))
  await reporter.step(0.45, 'Combining outlines')
  const paths = combinePaths(id, inOnePlane)
  if (paths.length === 0) throw new Refusal('The shapes produce no overlap, so there is nothing to keep')
  await reporter.step(0.9, paths.length === 1 ? 'Building the result' : `Building ${paths.length} layers`)
  const name = operands.length > 1 ? `${reference.name || 'Shape'} ${label}` : reference.name || 'Shape'
  const created = replaceOperands(operands, { ...reference, name }, paths)
  reporter.report(1)
  const lost = withoutLost(...operands.map(({ layer }) => layer))
  if (created > 0) showCommandResult(`${name} created${created === 1 ? '' : ` as ${created} layers`}${lost}`)
  return created
}

async function selectedOperands(reporter: ProgressReporter): Promise<BooleanOperand[]> {
  const state = editorStore.getState()
  const comp = getActiveComp(state.project)!
  const layers = selectedPathLayers(state)
  const operands: BooleanOperand[] = []
  for (const [index, layer] of layers.entries()) {
    const part = reporter.slice(index / layers.length, (index + 1) / layers.length)
    const operand = await toBooleanOperand(comp, layer, state.currentTime, part)
    if (operand) operands.push(operand)
    await part.step(1)
  }
  return operands
}

function pathInPlane({ path, plane }: BooleanOperand, workingPlane: Mat4 | undefined): PathValue {
  if (!plane && !workingPlane) return path
  if (!plane || !workingPlane) throw new Refusal("Booleans can't combine 2D and 3D layers")
  if (plane === workingPlane) return path
  const matrix = inPlaneAffine(workingPlane, plane)
  if (!matrix) throw new Refusal('Booleans between 3D layers need them to lie in the same plane')
  return transformPath(path, matrix)
}

function replaceOperands(
  operands: readonly BooleanOperand[],
  { layer, name, paint, plane }: BooleanOperand,
  paths: readonly PathValue[],
): number {
  const items = paths.map((path) => ({ name, path, paint, ...(plane && { plane }) }))
  const ids = operands.map((operand) => operand.layer.id)
  return editorStore.getState().replaceWithStaticPaths(ids, items, layer.id).length
}

/** What a layer shows, each outline with its paint: those of a text have the letters of one colour and stroke. */
async function paintedOutlines(
  comp: Composition,
  layer: Layer,
  time: number,
  reporter: ProgressReporter,
): Promise<Pick<BooleanOperand, 'path' | 'paint' | 'plane'>[]> {
  if (isTextToTrace(layer)) return (await traceTextByPaint(comp, layer, time, reporter)) ?? []
  const operand = await toBooleanOperand(comp, layer, time, reporter)
  return operand ? [operand] : []
}

/** Replaces the first of the selected layers by one for each separate object of its outline. */
export async function splitLayerIntoObjects(): Promise<number> {
  const state = editorStore.getState()
  const comp = getActiveComp(state.project)
  const [layer] = selectedPathLayers(state)
  if (!comp || !layer) return 0
  const { name } = layer
  return runProgressTask(`Split "${name}"`, (reporter) =>
    withFailures('Split failed', async () => {
      await reporter.step(0.05, 'Converting to a path')
      const outlines = await paintedOutlines(comp, layer, state.currentTime, reporter.slice(0.05, 0.55))
      if (outlines.length === 0) throw new Refusal(`"${name}" has nothing to split at the current frame`)
      await reporter.step(0.7, 'Separating objects')
      const found = outlines.flatMap(({ path, paint, plane }) =>
        splitPathIntoObjects(path).map((object) => ({ name, path: object, paint, ...(plane && { plane }) })),
      )
      // Letters of different colors are traced one color after the other.
      const toText =
        layer.type === 'text' && invertLayerMatrix(layerToCompMatrix(comp, layer, state.currentTime).matrix)
      const objects = toText ? inReadingOrder(found, toText) : found
      if (objects.length < 2) {
        showCommandResult(`"${name}" is a single object, nothing to split`)
        return 0
      }
      await reporter.step(0.9, `Building ${objects.length} layers`)
      const created = state.replaceWithStaticPaths([layer.id], objects).length
      reporter.report(1)
      if (created > 0) showCommandResult(`Split "${name}" into ${created} layers${withoutLost(layer)}`)
      return created
    }),
  )
}
