import type { Steps } from '../../../base/cooperative-tasks.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import type { RenderTarget, RunPass } from '../../gpu/gpu-types.ts'
import { BYTES_PER_PIXEL } from '../../gpu/render-target.ts'
import { OwnedTargets, type ScratchTargets } from '../../gpu/scratch-targets.ts'
import { runHalve } from '../passes/copy-passes.ts'

export interface PictureLevel {
  readonly target: RenderTarget
  readonly isPremultiplied: boolean
}

/** A nested composition as it was drawn, and the smaller copies that layers have needed of it. */
export class NestedPicture {
  readonly drawn: PictureLevel
  readonly #own: OwnedTargets
  readonly #halved = new Map<string, PictureLevel>()

  /** `own` holds the target, and gets those of the copies. */
  constructor(own: OwnedTargets, drawn: PictureLevel) {
    this.#own = own
    this.drawn = drawn
  }

  /** Halved so many times along each side. */
  level(pass: RunPass, { x, y }: Vec2): PictureLevel {
    if (x === 0 && y === 0) return this.drawn
    const key = `${x} ${y}`
    let level = this.#halved.get(key)
    if (level) return level
    const larger = this.level(pass, { x: Math.max(0, x - 1), y: Math.max(0, y - 1) })
    const by = { x: x > 0 ? 2 : 1, y: y > 0 ? 2 : 1 }
    const target = this.#own.acquire(Math.ceil(larger.target.width / by.x), Math.ceil(larger.target.height / by.y))
    runHalve(pass, larger, target, by)
    this.#halved.set(key, (level = { target, isPremultiplied: true }))
    return level
  }
}

const MOST_PICTURES = 8
const MOST_BYTES = 192 * 1024 * 1024

/** The nested compositions that a frame may show again: in other layers, or in other samples of a motion blur. */
export class NestedPictures {
  readonly #targets: ScratchTargets
  /** The last used come last. */
  readonly #kept = new Map<string, { picture: NestedPicture; own: OwnedTargets }>()

  constructor(targets: ScratchTargets) {
    this.#targets = targets
  }

  /** The picture holds until the next call. `draw` gives its target to the owner that it is handed. */
  *get(key: string, draw: (own: OwnedTargets) => Steps<PictureLevel>): Steps<NestedPicture> {
    const entry = this.#kept.get(key) ?? (yield* this.#draw(draw))
    this.#kept.delete(key)
    this.#kept.set(key, entry)
    return entry.picture
  }

  releaseAll(): void {
    for (const { own } of this.#kept.values()) own.releaseAll()
    this.#kept.clear()
  }

  *#draw(draw: (own: OwnedTargets) => Steps<PictureLevel>) {
    const own = new OwnedTargets(this.#targets)
    let picture: NestedPicture | null = null
    try {
      picture = new NestedPicture(own, yield* draw(own))
      this.#makeRoom(picture)
      return { picture, own }
    } finally {
      if (!picture) own.releaseAll()
    }
  }

  #makeRoom(coming: NestedPicture) {
    const bytesOf = ({ drawn: { target } }: NestedPicture) =>
      target.width * target.height * BYTES_PER_PIXEL[this.#targets.format]
    let bytes = [...this.#kept.values()].reduce((sum, { picture }) => sum + bytesOf(picture), bytesOf(coming))
    for (const [key, { picture, own }] of this.#kept) {
      if (this.#kept.size < MOST_PICTURES && bytes <= MOST_BYTES) return
      bytes -= bytesOf(picture)
      own.releaseAll()
      this.#kept.delete(key)
    }
  }
}
