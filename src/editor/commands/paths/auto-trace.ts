/*
 * Turns the rendered alpha of layers into mask paths, either as still masks for the current time
 * or as one mask with a keyframe for each frame. Both commands run inside runTrace, which wants
 * the renderer's hook, holds a render job for as long as the work lasts and turns a thrown error
 * into a message and a count of 0. Pictures are read and traced first, and the document is changed
 * only after that. The still command adds its masks in one undo batch.
 */
import { generateId } from '../../../base/ids.ts'
import { listContours, rebuildPath } from '../../../document/paths/path-model.ts'
import type { Composition, WorkArea } from '../../../document/records/document-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { isLayerLockedInComp } from '../../../document/records/solo-and-lock.ts'
import type { PathValue } from '../../../document/records/value-types.ts'
import { acquireRenderJob } from '../../../media/shared/render-jobs.ts'
import { layerAlphaHook } from '../../../preview/client/layer-alpha-hook.ts'
import { askToConfirm } from '../../services/feedback/confirm-store.ts'
import type { MaskKeyframe } from '../../state/actions/masks.ts'
import { getActiveComp } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import { runInUndoBatch } from '../../state/undo-history.ts'
import { traceAlphaToPaths } from './traced-paths.ts'
import { type ProgressReporter, runProgressTask, showCommandFailure, showCommandResult } from './progress-task.ts'

const MANY_FRAMES = 100

export function canAutoTrace(layer: Layer, comp: Composition): boolean {
  return ['image', 'video', 'precomp'].includes(layer.props.type) && !layer.isNull && !isLayerLockedInComp(layer, comp)
}

/** Gives each layer a mask for every object that it shows now. Answers how many. */
export async function autoTraceLayers(layerIds: readonly string[]): Promise<number> {
  // The time is read once, so all layers are traced at the same moment even if the playhead moves
  // while the renderer is working.
  const { project, currentTime } = editorStore.getState()
  const comp = getActiveComp(project)
  const layers = comp?.layers.filter((layer) => layerIds.includes(layer.id) && canAutoTrace(layer, comp))
  if (!comp || !layers?.length) return 0
  const name = layers.length === 1 ? `"${layers[0]!.name}"` : `${layers.length} layers`
  return runTrace('Auto Trace', name, async (reporter) => {
    const traced: { layer: Layer; paths: PathValue[] }[] = []
    let counts: number[]
    try {
      for (const [index, layer] of layers.entries()) {
        // Each layer gets an equal share of the progress: the second of four runs from 0.25 to
        // 0.5.
        const part = reporter.slice(index / layers.length, (index + 1) / layers.length)
        await part.step(0, 'Auto Tracing')
        traced.push({ layer, paths: await tracePicture(comp, layer, currentTime, part) })
      }
    } finally {
      // When a layer fails, those before it keep their masks.
      counts = runInUndoBatch(() => traced.map(({ layer, paths }) => addMasks(layer.id, paths)))
    }
    // Reached only if no layer threw. After a failure the masks are in place, but runTrace does
    // the reporting.
    tellResult(layers, counts)
    return counts.reduce((sum, count) => sum + count, 0)
  })
}

async function runTrace(title: string, name: string, job: (reporter: ProgressReporter) => Promise<number>) {
  if (!layerAlphaHook.get()) {
    showCommandResult('Auto Trace: the renderer is not ready yet', 'error')
    return 0
  }
  // Taken outside the try, so that the finally below releases only a job that was really acquired.
  const release = acquireRenderJob()
  try {
    // The await matters: without it a failing job would get past the catch, and the render job
    // would be released while tracing still runs.
    return await runProgressTask(`${title} ${name}`, job)
  } catch (error) {
    showCommandFailure('auto-trace', `${title} failed`, error)
    return 0
  } finally {
    release()
  }
}

async function tracePicture(comp: Composition, layer: Layer, time: number, reporter: ProgressReporter) {
  // The hook is looked up again, since it may have gone since runTrace checked it. A missing
  // picture gives an empty list, so the remaining layers are still traced.
  const snapshot = await layerAlphaHook.get()?.(layer.id, time, comp.id)
  if (!snapshot) {
    showCommandResult('Auto Trace: could not read the layer at the current frame', 'error')
    return []
  }
  await reporter.step(0.3)
  const paths = await traceAlphaToPaths(snapshot, comp, layer, time, reporter.slice(0.3, 0.92))
  if (paths.length === 0) {
    const reason = 'this layer is fully opaque or fully transparent, nothing to trace'
    showCommandResult(`Auto Trace: ${reason}`, 'error')
  }
  return paths
}

function addMasks(layerId: string, paths: readonly PathValue[]): number {
  const { addMaskEffect, setPropertyValue } = editorStore.getState()
  // The mask comes first because its id is part of the path of the property to set. Masks that the
  // store didn't add are not counted.
  const masks = paths.map((path) => {
    const maskId = addMaskEffect(layerId)
    if (maskId) setPropertyValue(layerId, `effects.${maskId}.path`, path)
    return maskId
  })
  return masks.filter(Boolean).length
}

const counted = (count: number, noun: string) => `${count} ${noun}${count === 1 ? '' : 's'}`

function tellResult(layers: readonly Layer[], counts: readonly number[]): void {
  const masks = counts.reduce((sum, count) => sum + count, 0)
  // A single layer without masks gets no message here, as tracePicture has already said why it
  // found nothing.
  if (layers.length === 1) {
    if (masks > 0) showCommandResult(`Auto Trace: ${counted(masks, 'mask')} on "${layers[0]!.name}"`)
    return
  }
  // Counts of 2, 0 and 1 read as "3 masks on 2 layers; 1 layer had no result".
  const failed = counts.filter((count) => count === 0).length
  const rest = failed > 0 ? `; ${counted(failed, 'layer')} had no result` : ''
  const done = `${counted(masks, 'mask')} on ${counted(layers.length - failed, 'layer')}`
  showCommandResult(`Auto Trace: ${done}${rest}`, masks > 0 ? 'info' : 'error')
}

/** The frames on which both the layer and the work area are, the last one not included. */
export function framesToTrace(
  { fps, duration }: Composition,
  { inPoint, outPoint }: Layer,
  workArea: WorkArea | null | undefined,
): { first: number; last: number } {
  // Without a work area the whole composition counts, from 0 to its duration.
  const start = Math.max(0, workArea?.start ?? 0, inPoint)
  const end = Math.min(duration, workArea?.end ?? duration, outPoint)
  // Put as a negated condition so that NaN ends up here too. The answer is an empty range, which
  // the caller reports as no frames.
  if (!(fps > 0 && end > start && Number.isFinite(fps * end))) return { first: 0, last: 0 }
  // Rounds up to the first frame that starts at or after the time, with a little slack for
  // rounding errors. At 100 fps, 0.07 × 100 comes out just above 7 and would become frame 8
  // without it.
  const frameAt = (time: number) =>
    Math.max(0, Math.ceil(time * fps - 4 * Number.EPSILON * Math.max(1, Math.abs(time * fps))))
  return { first: frameAt(start), last: frameAt(end) }
}

/** Gives a film or composition one mask that follows what it shows, frame by frame. Answers whether it did. */
export async function autoTraceAnimation(layerId: string): Promise<boolean> {
  const title = 'Auto Trace Animation'
  const { project, workAreas } = editorStore.getState()
  const comp = getActiveComp(project)
  const layer = comp?.layers.find(({ id }) => id === layerId)
  if (!comp || !layer || !canAutoTrace(layer, comp)) return false
  const { first, last } = framesToTrace(comp, layer, workAreas[comp.id])
  const count = last - first
  if (count <= 0) {
    showCommandResult(`${title}: the layer and work area overlap contains no frames`, 'error')
    return false
  }
  // Exactly 100 frames start without a question; 101 ask first.
  if (count > MANY_FRAMES && !(await confirmManyFrames(title, layer.name, count))) return false
  const added = await runTrace(title, `"${layer.name}"`, async (reporter) => {
    const keyframes: MaskKeyframe[] = []
    for (let frame = first; frame < last; frame++) {
      // Tracing fills the first 94 % of the progress, in equal parts per frame, and leaves the
      // rest for adding the mask.
      const part = reporter.slice((0.94 * (frame - first)) / count, (0.94 * (frame - first + 1)) / count)
      await part.step(0, 'Auto Tracing')
      // Frames are awaited one after another, which also puts the keyframes in order of time.
      keyframes.push(await traceFrame(comp, layer, frame, part))
    }
    // Single empty frames are kept as empty paths. Only when nothing was found on any frame is no
    // mask made.
    if (keyframes.every(({ value }) => value.vertices.length === 0)) {
      showCommandResult(`${title}: no traceable coverage in the layer/work-area overlap`, 'error')
      return 0
    }
    await reporter.step(0.96)
    // The layer may have gone during a long trace. The error ends up in runTrace, which shows it
    // and answers 0.
    if (!editorStore.getState().addAnimatedMaskEffect(comp.id, layer.id, keyframes)) {
      throw new Error('the target layer is no longer available for tracing')
    }
    showCommandResult(`${title}: 1 mask with ${count} hold keyframes on "${layer.name}"`)
    return 1
  })
  return added > 0
}

async function traceFrame(
  comp: Composition,
  layer: Layer,
  frame: number,
  reporter: ProgressReporter,
): Promise<MaskKeyframe> {
  const time = frame / comp.fps
  const snapshot = await layerAlphaHook.get()?.(layer.id, time, comp.id)
  // Unlike tracePicture this throws, so one unreadable frame gives up the whole animation before a
  // mask is added. The message counts frames from 1.
  if (!snapshot) throw new Error(`could not read frame ${frame + 1}`)
  const paths = await traceAlphaToPaths(snapshot, comp, layer, time, reporter.slice(0.3, 1))
  // The contours of all objects go into one path. With the even-odd rule a contour inside another
  // cuts a hole, and a frame without objects keeps an empty list of vertices.
  const value = rebuildPath({ closed: true, vertices: [], fillRule: 'evenodd' }, paths.flatMap(listContours))
  return { id: generateId('kf'), time, value }
}

function confirmManyFrames(title: string, name: string, count: number): Promise<boolean> {
  return askToConfirm({
    title,
    message: `Tracing "${name}" will process ${count.toLocaleString()} frames in the layer/work-area overlap. Tracing more than 100 frames may take a long time and creates a mask path keyframe for every frame. The editor and preview caching will be paused until tracing finishes. Continue?`,
    confirmLabel: 'Trace Anyway',
  })
}
