const BUFFER_SIZE = 32_768
const MASK = BUFFER_SIZE - 1
/** How many samples two places are compared by, and how far apart these are. */
const COMPARED = 640
const STRIDE = 4
/** How much two places may differ, from 0 to 2, for a jump that could wait. */
const ALIKE = 0.05

/** A hit, such as that of a drum, is looked for in parts of so many samples. */
const PART = 64
/** It's so many times stronger than what was there before, of which each part forgets a little. */
const HIT_RATIO = 4
const REMEMBERED = 0.97
/** In samples: its beginning, which is heard exactly once. */
const ATTACK = 384
/** How much is read between two jumps at least, and how close to the newest sample, in samples. */
const ROOM = 256
const CLOSEST = 128
const LONGEST_FADE = 512

export interface PitchShifterOptions {
  /** How far the output may fall behind, in samples. */
  reach?: number
  /** In how many samples a jump looks for its place. Lower tones need more. */
  search?: number
  /** Keeps high tones as loud as they are. */
  isSmooth?: boolean
}

/**
 * Shifts the pitch and keeps the length: the sound is read at another speed than it is written. What is read comes too
 * close or falls behind, and then jumps to a place where the wave goes on alike. No jump leaves out a hit or repeats it.
 */
export class PitchShifter {
  readonly #reach: number
  readonly #search: number
  readonly #isSmooth: boolean
  readonly #buffers: Float32Array[] = []
  #writeIndex = 0
  /** How far behind the newest sample the sound is read. */
  #distance = 0
  /** The same of the place that is faded out. */
  #oldDistance = 0
  /** The distance at which a lower sound looks whether it can jump early. */
  #nextLook = 0
  /** Samples that a jump fades for, and how many of them are left. */
  #fade = 1
  #fadeLeft = 0
  /** How far behind the newest sample the last hit begins. */
  #hitDistance = Infinity
  #loudness = 0
  #partLoudness = 0

  constructor({ reach = 2048, search = 512, isSmooth = false }: PitchShifterOptions = {}) {
    this.#reach = reach
    this.#search = search
    this.#isSmooth = isSmooth
  }

  /** One block. All channels are read at the same place, so that the stereo image stays. */
  process(input: readonly Float32Array[], output: readonly Float32Array[], ratio: number): void {
    const channels = Math.min(input.length, output.length)
    while (this.#buffers.length < channels) this.#buffers.push(new Float32Array(BUFFER_SIZE))
    for (let i = 0; i < (output[0]?.length ?? 0); i++) {
      for (let channel = 0; channel < channels; channel++) {
        this.#buffers[channel]![this.#writeIndex] = input[channel]![i]!
      }
      this.#listen(ratio)
      if (ratio !== 1) this.#keepWithinReach(ratio)
      else if (this.#distance > 0 && this.#fadeLeft === 0) this.#jumpTo(0, LONGEST_FADE)
      const old = this.#fadeLeft / this.#fade
      for (let channel = 0; channel < channels; channel++) {
        output[channel]![i] = this.#read(this.#buffers[channel]!, old)
      }
      this.#distance += 1 - ratio
      this.#oldDistance += 1 - ratio
      if (this.#fadeLeft > 0) this.#fadeLeft--
      this.#writeIndex = (this.#writeIndex + 1) & MASK
    }
  }

  #read(buffer: Float32Array, old: number): number {
    const sample = this.#readBehind(buffer, this.#distance)
    return old > 0 ? sample + (this.#readBehind(buffer, this.#oldDistance) - sample) * old : sample
  }

  #readBehind(buffer: Float32Array, distance: number): number {
    const position = this.#writeIndex - (distance === 0 ? 0 : Math.max(1, distance))
    const index = Math.floor(position)
    const part = position - index
    const [a, b] = [buffer[index & MASK]!, buffer[(index + 1) & MASK]!]
    if (!this.#isSmooth) return a + (b - a) * part
    const [before, after] = [buffer[(index - 1) & MASK]!, buffer[(index + 2) & MASK]!]
    const curve = 2 * before - 5 * a + 4 * b - after + (3 * (a - b) + after - before) * part
    return a + ((b - before + curve * part) * part) / 2
  }

  /** Looks for hits by how much each sample differs from the one before. */
  #listen(ratio: number) {
    for (const buffer of this.#buffers) {
      this.#partLoudness += (buffer[this.#writeIndex]! - buffer[(this.#writeIndex - 1) & MASK]!) ** 2
    }
    this.#hitDistance++
    if (this.#writeIndex % PART !== PART - 1) return
    const isHit = this.#partLoudness > HIT_RATIO * this.#loudness + 1e-6
    this.#loudness = Math.max(this.#partLoudness, REMEMBERED * this.#loudness)
    this.#partLoudness = 0
    if (!isHit || this.#hitDistance < this.#reach / 2) return
    this.#hitDistance = 2 * PART
    if (ratio !== 1) this.#meetHit(ratio)
  }

  /** Jumps to shortly before a hit, with room for its beginning. */
  #meetHit(ratio: number) {
    if (ratio < 1) {
      if (this.#distance > this.#hitDistance) this.#jumpTo(this.#hitDistance, PART)
      return
    }
    const nearest = Math.ceil(this.#hitDistance + ratio * CLOSEST + (ratio - 1) * (ATTACK + ROOM))
    const farthest = nearest + this.#search
    if (this.#distance < nearest || this.#distance > farthest) {
      this.#jumpTo(this.#alikeDistance(nearest, farthest), PART)
    }
  }

  #keepWithinReach(ratio: number) {
    if (this.#fadeLeft > 0) return
    const drift = Math.abs(1 - ratio)
    const fade = Math.ceil(Math.min(LONGEST_FADE, CLOSEST / drift))
    if (ratio > 1 && this.#distance <= fade * drift) {
      const isHitHeard = this.#distance < this.#hitDistance
      const nearest = CLOSEST + ROOM
      const farthest = isHitHeard ? Math.min(this.#reach, this.#hitDistance - ATTACK) : this.#reach
      this.#jumpTo(this.#alikeDistance(nearest, farthest), fade)
    } else if (this.#distance >= this.#reach) this.#jumpTo(this.#alikeDistance(0, this.#search, ratio < 1), fade)
    else if (ratio < 1 && this.#distance >= this.#nextLook) this.#jumpEarly(fade)
  }

  /** Long jumps leave out whole beats of a buzz or tremolo, which then swells and fades at a pace of its own. */
  #jumpEarly(fade: number) {
    const distance = this.#alikeDistance(0, this.#search, true)
    if (this.#shapeDifferenceAt(Math.floor(distance)) < ALIKE) this.#jumpTo(distance, fade)
    else this.#nextLook = this.#distance + ROOM
  }

  #jumpTo(distance: number, fade: number) {
    this.#oldDistance = this.#distance
    this.#distance = distance
    this.#fade = this.#fadeLeft = fade
    this.#nextLook = this.#search + ROOM
  }

  /**
   * Where the sound is most like that which is read now. A lower sound jumps ahead and may be louder there; a higher one
   * jumps back, where a louder place would let a hit that fades be heard again.
   */
  #alikeDistance(from: number, to: number, isLower = false): number {
    const part = this.#distance % 1
    let [best, least] = [from, Infinity]
    for (let distance = from; distance <= to; distance += STRIDE) {
      const difference = isLower ? this.#shapeDifferenceAt(distance) : this.#differenceAt(distance, least)
      if (difference < least) [best, least] = [distance, difference]
    }
    return best + part
  }

  /** Between what is read now and what lies at a distance; not to its end once it's more than `limit`. */
  #differenceAt(distance: number, limit: number): number {
    const here = this.#writeIndex - Math.floor(this.#distance)
    const there = this.#writeIndex - distance
    let difference = 0
    for (const buffer of this.#buffers) {
      for (let back = 0; back < COMPARED && difference < limit; back += STRIDE) {
        difference += (buffer[(there - back) & MASK]! - buffer[(here - back) & MASK]!) ** 2
      }
    }
    return difference
  }

  /** Between the shapes of the wave that is read now and of that at a distance, however loud they are. */
  #shapeDifferenceAt(distance: number): number {
    const here = this.#writeIndex - Math.floor(this.#distance)
    const there = this.#writeIndex - distance
    let [common, power, otherPower] = [0, 1e-12, 1e-12]
    for (const buffer of this.#buffers) {
      for (let back = 0; back < COMPARED; back += STRIDE) {
        const [sample, other] = [buffer[(here - back) & MASK]!, buffer[(there - back) & MASK]!]
        common += sample * other
        power += sample * sample
        otherPower += other * other
      }
    }
    return 1 - common / Math.sqrt(power * otherPower)
  }
}
