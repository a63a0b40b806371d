import type { CompositePicture, RenderTarget } from '../../gpu/gpu-types.ts'
import type { OwnedTargets } from '../../gpu/scratch-targets.ts'
import { runCrop } from '../passes/copy-passes.ts'
import type { EngineContext } from './engine-context.ts'

/** Without the room round it. Uses the picture up. */
export function croppedComposite(
  { pass }: EngineContext,
  own: OwnedTargets,
  { target, shown }: CompositePicture,
): RenderTarget {
  if (target.width === shown.w && target.height === shown.h) return target
  const cropped = own.acquire(shown.w, shown.h)
  runCrop(pass, target, cropped, shown.x, shown.y)
  return own.replace(target, cropped)
}
