import { useEffect, useLayoutEffect, useReducer, useRef } from 'react'
import { isSameValue } from '../../../base/same-value.ts'
import type { Project } from '../../../document/records/document-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { mediumOf } from '../../../document/records/value-predicates.ts'
import { onAudioAnalysisReady } from '../../../sound/audio-analysis.ts'
import { useOnScreen, useStoreWhenOnScreen } from '../../kit/on-screen.ts'
import { timeToPixel } from '../../kit/time-mapping.ts'
import { getActiveComp } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import { useTrackSpan } from '../track-span.ts'
import { layerAudioPeak } from './layer-audio-peak.ts'
import { layerAsset } from './layer-facts.ts'
import styles from './layer-timing-bar.module.css'

interface LayerWaveformStripProps {
  layer: Layer
  /** Of the bar. */
  widthPx: number
  pxPerSec: number
}

/** The part of the bar that the picture covers, in CSS pixels. */
interface Stretch {
  from: number
  width: number
}

/** The layer's sound, drawn inside its bar where the bar is in view. */
export function LayerWaveformStrip({ layer, widthPx, pxPerSec }: LayerWaveformStripProps) {
  const pictureRef = useRef<HTMLImageElement>(null)
  const isOnScreen = useOnScreen()
  const span = useTrackSpan()
  const analyses = useAudioAnalyses(isOnScreen)
  const source = useStoreWhenOnScreen(({ project }) =>
    layer.type === 'precomp' ? project : layerAsset(layer, project.assets),
  )
  const followed = useStoreWhenOnScreen(({ project }) => soundsToFollow(layer, project), false, isSameValue)
  const left = timeToPixel(layer.inPoint, pxPerSec, 0)
  const from = Math.floor(Math.max(0, span.start - left))
  const width = Math.max(0, Math.ceil(Math.min(widthPx, span.end - left) - from))
  useLayoutEffect(() => {
    const picture = pictureRef.current
    if (isOnScreen && picture) picture.src = drawWaveform(picture.clientHeight, layer, { from, width }, pxPerSec)
  }, [isOnScreen, layer, from, width, pxPerSec, analyses, source, followed])
  return widthPx < 2 || width < 1 ? null : (
    <img ref={pictureRef} className={styles.waveform} style={{ left: from, width }} alt="" draggable={false} />
  )
}

/** What the volume or the retiming may go by, as that of music that sinks beneath a voice. */
function soundsToFollow(layer: Layer, project: Project): Layer[] | null {
  const medium = mediumOf(layer)
  const isFollowing = [medium?.volume, medium?.timeRemap].some((setting) => setting?.modifiers?.length)
  return (isFollowing && getActiveComp(project)?.layers.filter(mediumOf)) || null
}

/** Counts what the analysis of sound has found since. */
function useAudioAnalyses(isOnScreen: boolean): number {
  const [count, increase] = useReducer((before: number) => before + 1, 0)
  useEffect(() => (isOnScreen ? onAudioAnalysisReady(increase) : undefined), [isOnScreen])
  return count
}

const NOTHING = 'data:image/gif;base64,R0lGODlhAQABAAAAACH5BAEKAAEALAAAAAABAAEAAAICTAEAOw=='
let sharedCanvas: HTMLCanvasElement | null = null

/**
 * The address of a picture. A canvas in each bar would make the page consist of hundreds of layers, which costs time with
 * every step of scrolling.
 */
function drawWaveform(height: number, layer: Layer, { from, width }: Stretch, pxPerSec: number): string {
  const canvas = (sharedCanvas ??= document.createElement('canvas'))
  const ratio = devicePixelRatio || 1
  canvas.width = Math.max(1, Math.round(width * ratio))
  canvas.height = Math.max(1, Math.round(height * ratio))
  const context = canvas.getContext('2d', { willReadFrequently: true })
  const { project } = editorStore.getState()
  const comp = getActiveComp(project)
  if (!context || !comp) return NOTHING
  const start = layer.inPoint + from / pxPerSec
  const times = Float64Array.from({ length: canvas.width + 1 }, (_, column) => start + column / (pxPerSec * ratio))
  const levels = layerAudioPeak(layer, times, project, comp)
  if (!levels) return NOTHING
  const middle = canvas.height / 2
  const greatest = Math.max(1, middle - ratio)
  context.fillStyle = 'rgba(0, 0, 0, 0.5)'
  for (const [column, level] of levels.entries()) {
    if (level <= 0) continue
    const half = Math.max(0.75 * ratio, Math.min(1, level) * greatest)
    context.fillRect(column, middle - half, 1, 2 * half)
  }
  return canvas.toDataURL()
}
