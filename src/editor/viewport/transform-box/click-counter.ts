const DOUBLE_CLICK_MS = 450
const DOUBLE_CLICK_DISTANCE = 6

type Click = Pick<PointerEvent, 'timeStamp' | 'clientX' | 'clientY'>

/** Tells second clicks apart. A drag between them makes two single ones. */
export class ClickCounter {
  #last: Click | null = null

  /** Whether this press follows another one at the same place. */
  isDoubleClick({ timeStamp, clientX, clientY }: Click): boolean {
    const last = this.#last
    const isSecond =
      last !== null &&
      timeStamp - last.timeStamp < DOUBLE_CLICK_MS &&
      Math.hypot(clientX - last.clientX, clientY - last.clientY) < DOUBLE_CLICK_DISTANCE
    this.#last = isSecond ? null : { timeStamp, clientX, clientY }
    return isSecond
  }

  forget(): void {
    this.#last = null
  }
}
