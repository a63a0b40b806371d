import { useEffect, useState } from 'react'
import { getFrameCache } from '../../../preview/cache/frame-cache-access.ts'
import { getFrameCacheCapBytes } from '../../../preview/memory-budgets.ts'
import styles from './title-bar.module.css'

const POLL_MS = 1000
const GIB = 2 ** 30

function readUsage() {
  const cache = getFrameCache()
  return {
    gpuUsed: cache?.gpuUsedBytes ?? 0,
    gpuBudget: cache?.gpuBudget ?? getFrameCacheCapBytes(),
    diskUsed: cache?.diskUsedBytes ?? 0,
    diskBudget: cache?.diskBudget ?? 0,
  }
}

/** How full the caches of drawn frames are. */
export function CacheMeters() {
  const [usage, setUsage] = useState(readUsage)
  useEffect(() => {
    const timer = setInterval(() => setUsage(readUsage()), POLL_MS)
    return () => clearInterval(timer)
  }, [])
  return (
    <div className={styles.meters}>
      <CacheMeter
        label="GPU"
        ariaLabel="GPU frame cache memory in use by Quorvel"
        usedBytes={usage.gpuUsed}
        budgetBytes={usage.gpuBudget}
      />
      {usage.diskBudget > 0 && (
        <CacheMeter
          label="Disk"
          ariaLabel="Disk frame cache space in use by Quorvel"
          usedBytes={usage.diskUsed}
          budgetBytes={usage.diskBudget}
        />
      )}
    </div>
  )
}

interface CacheMeterProps {
  label: 'GPU' | 'Disk'
  ariaLabel: string
  usedBytes: number
  budgetBytes: number
}

export function CacheMeter({ label, ariaLabel, usedBytes, budgetBytes }: CacheMeterProps) {
  const percent = Math.round(100 * Math.min(1, usedBytes / Math.max(1, budgetBytes)))
  const gigabytes = (bytes: number) => `${(bytes / GIB).toFixed(1)} GB`
  const text = `${gigabytes(usedBytes)} of ${gigabytes(budgetBytes)} cache budget in use`
  return (
    <div role="menuitem" aria-disabled className={styles.meter} title={text} data-kind={label}>
      <span>{label}</span>
      <span
        role="meter"
        aria-label={ariaLabel}
        aria-valuemin={0}
        aria-valuemax={100}
        aria-valuenow={percent}
        aria-valuetext={`${percent}%, ${text}`}
        className={styles.meterBar}
      >
        <span style={{ width: `${percent}%` }} />
      </span>
      <span className={styles.meterValue}>{percent}%</span>
    </div>
  )
}
