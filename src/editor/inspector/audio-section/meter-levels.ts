export const METER_SCALE_DB = [0, -3, -6, -9, -12, -15, -18, -21, -24] as const

const SILENCE_DB = -120
const RANGE_DB = 24
const LEVEL_FALL = 42
const PEAK_FALL = 14
const PEAK_HOLD_MS = 1200
const CLIP_DB = -0.1
const CLIP_LIGHT_MS = 1500

interface Channel {
  level: number
  peak: number
  peakTime: number
}

const gainToDb = (gain: number) => (gain <= 1e-6 ? SILENCE_DB : 20 * Math.log10(gain))

/** How much of a meter is filled. */
export const meterFraction = (db: number): number => Math.min(1, Math.max(0, (db + RANGE_DB) / RANGE_DB))

/** The levels of both channels as the eye can follow them: they rise at once, fall slowly, and hold their peaks. */
export class MeterLevels {
  readonly channels: readonly [Channel, Channel] = [silentChannel(), silentChannel()]
  private clipTime: number | null = null
  private lastTime: number | null = null

  /** `now` in milliseconds. */
  update(peaks: { left: number; right: number } | null, now: number): void {
    const seconds = Math.min(0.1, (now - (this.lastTime ?? now)) / 1000)
    this.lastTime = now
    this.channels.forEach((channel, index) => {
      const db = gainToDb(peaks?.[index === 0 ? 'left' : 'right'] ?? 0)
      channel.level = Math.max(db, channel.level - LEVEL_FALL * seconds)
      if (db >= channel.peak) Object.assign(channel, { peak: db, peakTime: now })
      else if (now - channel.peakTime > PEAK_HOLD_MS) {
        channel.peak = Math.max(channel.level, channel.peak - PEAK_FALL * seconds)
      }
      if (db >= CLIP_DB) this.clipTime = now
    })
  }

  isClipping(now: number): boolean {
    return this.clipTime !== null && now - this.clipTime < CLIP_LIGHT_MS
  }
}

const silentChannel = (): Channel => ({ level: SILENCE_DB, peak: SILENCE_DB, peakTime: 0 })
