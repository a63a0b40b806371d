import { useEffect, useRef, useState, type RefObject } from 'react'
import { readMasterPeaks } from '../../../preview/audio/audio-engine.ts'
import { classNames } from '../../kit/class-names.ts'
import { useEditor } from '../../kit/use-editor.ts'
import { editorStore } from '../../state/editor-store.ts'
import type { SectionBodyProps } from '../panel/section-body.ts'
import { METER_SCALE_DB, meterFraction, MeterLevels } from './meter-levels.ts'
import { PreviewVolumeKnob } from './preview-volume-knob.tsx'
import { useMeterPlace } from './use-meter-place.ts'
import styles from './audio-section.module.css'

export function AudioSection({ docked }: SectionBodyProps) {
  return <AudioLevelMeters orientation={docked ? 'auto' : 'horizontal'} />
}

/** Draws the levels by hand, many times a second: React has no part in it. */
function useMeterLoop(rootRef: RefObject<HTMLElement | null>) {
  useEffect(() => {
    const levels = new MeterLevels()
    let frame = 0
    function draw(now: number) {
      frame = requestAnimationFrame(draw)
      levels.update(readMasterPeaks(), now)
      const root = rootRef.current
      if (!root) return
      root.querySelectorAll<HTMLElement>('[data-meter]').forEach((meter, index) => {
        const { level, peak } = levels.channels[index]!
        meter.style.setProperty('--level', meterFraction(level).toFixed(3))
        meter.style.setProperty('--peak', meterFraction(peak).toFixed(3))
      })
      root.toggleAttribute('data-clipping', levels.isClipping(now))
    }
    frame = requestAnimationFrame(draw)
    return () => cancelAnimationFrame(frame)
  }, [rootRef])
}

/** The master volume of the preview and the levels that it puts out. */
function AudioLevelMeters({ orientation = 'horizontal' }: { orientation?: 'horizontal' | 'vertical' | 'auto' }) {
  const rootRef = useRef<HTMLDivElement>(null)
  const volume = useEditor(({ project }) => project.uiState?.previewVolume ?? 1)
  const [setVolume] = useState(() => (value: number) => editorStore.getState().setPreviewVolume(value))
  const { isVertical, hasScale, knobHeight } = useMeterPlace(rootRef, orientation)
  useMeterLoop(rootRef)
  return (
    <div ref={rootRef} className={classNames(styles.section, isVertical && styles.vertical)}>
      <div className={styles.knobRow} style={{ height: knobHeight }}>
        <PreviewVolumeKnob value={volume} onChange={setVolume} size={isVertical ? 28 : 32} />
        {isVertical && <ClipLamp />}
      </div>
      <div role="group" aria-label="Master output level meter" className={styles.meters}>
        {(['L', 'R'] as const).map((letter) => (
          <div key={letter} className={styles.channel}>
            {!isVertical && <span>{letter}</span>}
            <div className={styles.meter} data-meter="">
              <i />
            </div>
          </div>
        ))}
        {(!isVertical || hasScale) && (
          <div className={styles.scale} aria-hidden>
            {METER_SCALE_DB.map((db) => (
              <span
                key={db}
                style={{ '--at': meterFraction(db) } as React.CSSProperties}
                data-odd={db % 6 !== 0 || undefined}
              >
                {db}
              </span>
            ))}
          </div>
        )}
      </div>
      {!isVertical && <ClipLamp />}
    </div>
  )
}

const ClipLamp = () => <span role="img" className={styles.clip} title="Clip indicator (lights past 0 dB)" />
