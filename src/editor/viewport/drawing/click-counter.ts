const DOUBLE_CLICK_MS = 450
const DOUBLE_CLICK_DISTANCE = 6

type Click = Pick<PointerEvent, 'timeStamp' | 'clientX' | 'clientY'>

/** Tells second and further clicks apart. A drag between them makes single ones. */
export class ClickCounter {
  #last: Click | null = null
  #count = 0

  /** 1 for a press by itself, 2 for one that follows another at the same place, and so on. */
  count({ timeStamp, clientX, clientY }: Click): number {
    const last = this.#last
    const isNext =
      last !== null &&
      timeStamp - last.timeStamp < DOUBLE_CLICK_MS &&
      Math.hypot(clientX - last.clientX, clientY - last.clientY) < DOUBLE_CLICK_DISTANCE
    this.#count = isNext ? this.#count + 1 : 1
    this.#last = { timeStamp, clientX, clientY }
    return this.#count
  }

  /** Whether this press is the second at the same place; the next one counts as a first again. */
  isDoubleClick(click: Click): boolean {
    const isSecond = this.count(click) === 2
    if (isSecond) this.forget()
    return isSecond
  }

  forget(): void {
    this.#last = null
  }
}
