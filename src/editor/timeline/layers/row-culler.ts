/** How far beyond the visible part rows are still drawn, in pixels. */
const MARGIN = 160

type OnChange = (isVisible: boolean) => void

/**
 * Tells rows when they come near the visible part of an area that scrolls, and when they leave it. Where a row stands
 * is also told at once, as it is added or the area is set, so that a long list first draws only what is in view.
 */
export class RowCuller {
  readonly #rows = new Map<Element, OnChange>()
  #root: HTMLElement | null = null
  #observer: IntersectionObserver | null = null

  /** The area that scrolls; null makes every row count as visible. */
  setRoot(root: HTMLElement | null): void {
    this.#observer?.disconnect()
    this.#root = root
    const observer = root && this.#createObserver(root)
    this.#observer = observer
    for (const [element, onChange] of this.#rows) {
      observer?.observe(element)
      onChange(this.#isNear(element))
    }
  }

  observe(element: Element, onChange: OnChange): () => void {
    this.#rows.set(element, onChange)
    this.#observer?.observe(element)
    onChange(this.#isNear(element))
    return () => {
      if (this.#rows.get(element) !== onChange) return
      this.#rows.delete(element)
      this.#observer?.unobserve(element)
    }
  }

  #createObserver(root: HTMLElement): IntersectionObserver {
    const observer = new IntersectionObserver(
      (entries) => {
        // What an observer still has to say after it was replaced is no longer true.
        if (this.#observer !== observer) return
        for (const { target, isIntersecting } of entries) this.#rows.get(target)?.(isIntersecting)
      },
      { root, rootMargin: `${MARGIN}px 0px` },
    )
    return observer
  }

  /** Without an area every row is, and in a hidden one none. */
  #isNear(element: Element): boolean {
    if (!this.#root) return true
    const view = this.#root.getBoundingClientRect()
    const { top, bottom } = element.getBoundingClientRect()
    return view.height > 0 && bottom > view.top - MARGIN && top < view.bottom + MARGIN
  }
}
