import { useEffect, useState } from 'react'
import { lacksUsualCodec } from '../../preview/export/encoders.ts'
import type { CheckedOutput } from '../../preview/export/render-settings.ts'

const HINT = 'Films of this size are coded in VP9, which not all players and editors open. Smaller ones get H.264.'

/** What to know of a film's codec before it is rendered. */
export function useCodecHint({ format, width, height, fps }: CheckedOutput, videoBitrateMbps: number) {
  const [hint, setHint] = useState<string>()
  useEffect(() => {
    let isCurrent = true
    const encoding = { width, height, fps, bitrate: videoBitrateMbps * 1e6 }
    void lacksUsualCodec(format, encoding).then(
      (lacksIt) => isCurrent && setHint(lacksIt ? HINT : undefined),
      () => {},
    )
    return () => {
      isCurrent = false
    }
  }, [format, width, height, fps, videoBitrateMbps])
  return hint
}
