import { useEffect, useRef } from 'react'
import type { Asset } from '../../document/records/document-types.ts'
import { VideoSourceManager } from '../../media/frames/video-source-manager.ts'

const LONGEST_SIDE = 448

/** The first picture of a film or an image sequence, decoded as the compositor does it. */
export function FirstFrame({ asset }: { asset: Asset }) {
  const ref = useRef<HTMLCanvasElement>(null)
  const { id, objectUrl = '', sequence, width = 16, height = 9 } = asset
  useEffect(() => {
    const canvas = ref.current!
    const sources = new VideoSourceManager()
    sources
      .seekPatiently(id, objectUrl, 0, sequence)
      .then((frame) => frame && canvas.getContext('2d')?.drawImage(frame, 0, 0, canvas.width, canvas.height))
      .catch(console.error)
    return () => sources.destroy()
  }, [id, objectUrl, sequence])
  const scale = Math.min(1, LONGEST_SIDE / Math.max(width, height))
  return <canvas ref={ref} aria-hidden width={Math.ceil(width * scale)} height={Math.ceil(height * scale)} />
}
