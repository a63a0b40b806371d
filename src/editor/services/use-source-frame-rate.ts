import { useEffect, useState } from 'react'
import { assetFrameRate } from '../../document/evaluation/frame-index.ts'
import type { Asset } from '../../document/records/document-types.ts'
import { probeFrameRate } from '../../media/shared/frame-rate-probe.ts'
import { errorMessageOf } from './feedback/error-dialog-store.ts'

/** Neither while the rate is being read. */
interface SourceFrameRate {
  fps?: number
  error?: string
}

/** Of a film; read from the file when the asset doesn't know it. */
export function useSourceFrameRate(asset: Asset | undefined): SourceFrameRate {
  const known = asset && assetFrameRate(asset)
  const url = asset?.type === 'video' && known === undefined ? asset.objectUrl : undefined
  const [probed, setProbed] = useState<SourceFrameRate & { url?: string }>({})
  useEffect(() => {
    if (!url) return
    probeFrameRate(url).then(
      (fps) => setProbed({ url, fps }),
      (error: unknown) => setProbed({ url, error: errorMessageOf(error, 'Unable to determine source frame rate') }),
    )
  }, [url])
  if (known !== undefined) return { fps: known }
  return probed.url === url ? probed : {}
}
