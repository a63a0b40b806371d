import { useLayoutEffect, useRef, useState } from 'react'
import { isSameValue } from '../../../base/same-value.ts'
import type { Rect } from '../../../document/records/value-types.ts'
import styles from './path-canvas.module.css'
import { paintPaths, type PaintedPath, type PathPicture } from './path-painter.ts'

/** The elements around one that cut off what reaches beyond them. */
function clippingAncestors(element: Element): Element[] {
  const found: Element[] = []
  for (let outer = element.parentElement; outer; outer = outer.parentElement) {
    if (outer !== document.body && outer !== document.documentElement && getComputedStyle(outer).overflow !== 'visible')
      found.push(outer)
  }
  return found
}

/** What can be seen of the frame and around it, in pixels from its corner. */
function visibleArea(frame: Element, clips: readonly Element[]): Rect {
  const boxes = clips.map((clip) => clip.getBoundingClientRect())
  const left = Math.floor(Math.max(0, ...boxes.map((box) => box.left)))
  const top = Math.floor(Math.max(0, ...boxes.map((box) => box.top)))
  const w = Math.ceil(Math.min(innerWidth, ...boxes.map((box) => box.right))) - left
  const h = Math.ceil(Math.min(innerHeight, ...boxes.map((box) => box.bottom))) - top
  const corner = frame.getBoundingClientRect()
  return { x: left - corner.left, y: top - corner.top, w: Math.max(0, w), h: Math.max(0, h) }
}

function isSamePicture({ paths, ...view }: PathPicture, { paths: others, ...otherView }: PathPicture): boolean {
  const isSame = ({ geometry, color, selectedIds }: PaintedPath, other: PaintedPath) =>
    geometry === other.geometry && color === other.color && selectedIds === other.selectedIds
  return (
    paths.length === others.length &&
    paths.every((path, index) => isSame(path, others[index]!)) &&
    isSameValue(view, otherView)
  )
}

/** Keeps a canvas over what is in view, and paints it when that or its paths change. */
class PathSurface {
  #canvas: HTMLCanvasElement | null = null
  #clips: readonly Element[] = []
  #content: Pick<PathPicture, 'paths' | 'scale'> | null = null
  #painted: PathPicture | null = null

  /** Answers what ends it. */
  attach(canvas: HTMLCanvasElement): () => void {
    this.#canvas = canvas
    this.#clips = clippingAncestors(canvas)
    const listeners = new AbortController()
    const sizes = new ResizeObserver(this.#paint)
    const theme = new MutationObserver(this.#paint)
    for (const clip of this.#clips) {
      sizes.observe(clip)
      clip.addEventListener('scroll', this.#paint, { signal: listeners.signal })
    }
    window.addEventListener('resize', this.#paint, { signal: listeners.signal })
    theme.observe(document.documentElement, { attributeFilter: ['style'] })
    return () => {
      listeners.abort()
      sizes.disconnect()
      theme.disconnect()
      this.#canvas = this.#painted = null
    }
  }

  show(paths: readonly PaintedPath[], scale: number) {
    this.#content = { paths, scale }
    // The viewport around it has not placed the frame yet.
    queueMicrotask(this.#paint)
  }

  readonly #paint = () => {
    const canvas = this.#canvas
    if (!canvas?.parentElement || !this.#content) return
    const area = visibleArea(canvas.parentElement, this.#clips)
    const background = document.documentElement.style.getPropertyValue('--background').trim() || '#111'
    const picture = { ...this.#content, area, background, pixelRatio: devicePixelRatio }
    if (this.#painted && isSamePicture(this.#painted, picture)) return
    this.#painted = picture
    const [width, height] = [Math.round(area.w * devicePixelRatio), Math.round(area.h * devicePixelRatio)]
    if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height })
    Object.assign(canvas.style, {
      left: `${area.x}px`,
      top: `${area.y}px`,
      width: `${area.w}px`,
      height: `${area.h}px`,
    })
    const context = canvas.getContext('2d')
    if (context) paintPaths(context, picture)
  }
}

/** All paths as one picture, so that the page doesn't grow with their keyframes. */
export function PathCanvas({ paths, scale }: Pick<PathPicture, 'paths' | 'scale'>) {
  const canvasRef = useRef<HTMLCanvasElement>(null)
  const [surface] = useState(() => new PathSurface())
  useLayoutEffect(() => surface.attach(canvasRef.current!), [surface])
  useLayoutEffect(() => surface.show(paths, scale), [surface, paths, scale])
  return (
    <div className={styles.frame} aria-hidden>
      <canvas ref={canvasRef} data-motion-path-picture="" />
    </div>
  )
}
