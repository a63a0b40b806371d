// Keeps the rows of a narrow panel readable. The panel has one stage, from "0" up, which all its rows carry as
// "data-property-compact"; the style sheets make rows narrower by stage. It rises until nothing is cut off.

const ROW = '[data-property-compact]'
const LABEL = '[data-property-label]'
const SELECT = '[data-property-select], [role="combobox"]'
const MEASURED = `${LABEL}, ${SELECT}`
const MAX_WIDTH = '--property-dropdown-max-width'
const MIN_SELECT_WIDTH = 48
/** The panel has to grow by this much before rows get wider again, or they would flicker at the edge. */
const HYSTERESIS_PX = 8
const FULL_PASS_DELAY_MS = 300

type Pass = 'text' | 'resize' | 'full'

const overflow = (element: Element) => element.scrollWidth - element.clientWidth
const isCut = (element: Element) => overflow(element) > 1

function fits(row: Element): boolean {
  const measured = row.querySelector(MEASURED)
  if (!measured) return true
  return !isCut(measured) && !isCut(row) && ![...row.querySelectorAll('[data-scrub-field]')].some(isCut)
}

/** Gives a row that appears in a compacted panel its panel's stage. */
export function initRowCompaction(row: Element | null): void {
  const stage = row?.closest('[data-property-stage]')?.getAttribute('data-property-stage')
  row?.setAttribute('data-property-compact', stage ?? '0')
}

/** At the last stage menus shrink as far as their labels need it. All is written, then measured, then written again. */
function narrowSelects(rows: readonly HTMLElement[]) {
  const pairs = rows.flatMap((row) => {
    const [label, select] = [row.querySelector(LABEL), row.querySelector(SELECT)]
    return label && select ? [{ row, label, select }] : []
  })
  for (const { row } of pairs) row.style.removeProperty(MAX_WIDTH)
  const widths = pairs.map(({ row, label, select }) => {
    const missing = Math.max(0, overflow(label), overflow(row))
    return Math.max(MIN_SELECT_WIDTH, select.getBoundingClientRect().width - missing - 1)
  })
  for (const [index, { row }] of pairs.entries()) row.style.setProperty(MAX_WIDTH, `${widths[index]}px`)
}

const holdsRow = (node: Node) => node instanceof Element && (node.matches(ROW) || node.querySelector(ROW) !== null)

/** Panels also hold what changes many times a second, such as the time that plays. */
function concernsRows({ type, target, addedNodes, removedNodes }: MutationRecord): boolean {
  if (type === 'attributes') return true
  const element = target instanceof Element ? target : target.parentElement
  return !!element?.closest(ROW) || [...addedNodes, ...removedNodes].some(holdsRow)
}

class RowCompactor {
  private readonly panel: HTMLElement
  private readonly isPropertiesPanel: boolean
  private readonly maxStage: number
  private stage = 0
  private widthWhenRaised = 0
  private isRunning = false
  private isDisposed = false
  private observedRows = new Set<HTMLElement>()
  private timer: ReturnType<typeof setTimeout> | undefined
  private isPointerHeld = false
  /** Texts have changed meanwhile: measuring them at each move would make a drag stutter. */
  private hasWaitingTexts = false
  private readonly listeners = new AbortController()
  private frame = 0
  private readonly sizes = new ResizeObserver(() => this.run('resize'))
  private readonly changes = new MutationObserver((all) => {
    const records = all.filter(concernsRows)
    if (records.length === 0) return
    const isTextOnly = records.every(({ type }) => type === 'characterData')
    this.run(isTextOnly ? 'text' : 'full', isTextOnly ? records : [])
  })

  constructor(panel: HTMLElement) {
    this.panel = panel
    this.isPropertiesPanel = panel.hasAttribute('data-props-panel')
    this.maxStage = this.isPropertiesPanel ? 4 : 3
    panel.setAttribute('data-property-stage', '0')
    this.sizes.observe(panel)
    this.changes.observe(panel, {
      subtree: true,
      childList: true,
      characterData: true,
      attributeFilter: ['hidden', 'aria-expanded'],
    })
    const { signal } = this.listeners
    const options = { signal, capture: true }
    window.addEventListener('pointerdown', () => (this.isPointerHeld = true), options)
    for (const end of ['pointerup', 'pointercancel']) window.addEventListener(end, this.release, options)
    // Without capture, which would also hear every control that loses the focus.
    window.addEventListener('blur', this.release, { signal })
    void document.fonts.ready.then(() => {
      if (!this.isDisposed) this.frame = requestAnimationFrame(() => this.run('full'))
    })
    this.run('full')
  }

  dispose() {
    this.isDisposed = true
    clearTimeout(this.timer)
    cancelAnimationFrame(this.frame)
    this.listeners.abort()
    this.sizes.disconnect()
    this.changes.disconnect()
  }

  private readonly release = () => {
    this.isPointerHeld = false
    if (this.hasWaitingTexts) this.run('full')
  }

  private run(pass: Pass, records: readonly MutationRecord[] = []) {
    const width = this.panel.clientWidth
    if (this.isDisposed || this.isRunning || !this.panel.isConnected || width === 0) return
    this.isRunning = true
    try {
      if (pass === 'text') this.followText(records, width)
      else this.fitAll(pass, width)
    } finally {
      this.isRunning = false
    }
  }

  /** Only a row whose text changed can have become too narrow. What has become wide enough can wait. */
  private followText(records: readonly MutationRecord[], width: number) {
    clearTimeout(this.timer)
    this.hasWaitingTexts = this.isPointerHeld
    if (this.hasWaitingTexts) return
    this.timer = setTimeout(() => this.run('full'), FULL_PASS_DELAY_MS)
    const changed = new Set(records.map(({ target }) => target.parentElement?.closest(ROW)))
    const isTooNarrow = [...changed].some((row) => row && !fits(row))
    if (isTooNarrow && this.stage < this.maxStage) this.setStage(this.raise(this.collectRows(), this.stage), width)
  }

  private fitAll(pass: Pass, width: number) {
    this.hasWaitingTexts = false
    if (this.isPropertiesPanel) this.enrolSelectRows()
    const rows = this.collectRows()
    this.observeRows(rows)
    if (rows.length === 0) return
    const reached = this.raise(rows, 0)
    const isHeld = pass === 'resize' && reached < this.stage && width < this.widthWhenRaised + HYSTERESIS_PX
    this.setStage(isHeld ? this.raise(rows, this.stage) : reached, width)
  }

  private setStage(stage: number, width: number) {
    if (stage > this.stage) this.widthWhenRaised = width
    if (stage === this.stage) return
    this.stage = stage
    this.panel.setAttribute('data-property-stage', String(stage))
  }

  private raise(rows: readonly HTMLElement[], from: number): number {
    let stage = from
    this.apply(rows, stage)
    while (stage < this.maxStage && !rows.every(fits)) this.apply(rows, ++stage)
    return stage
  }

  private apply(rows: readonly HTMLElement[], stage: number) {
    const value = String(stage)
    for (const row of rows) {
      if (row.getAttribute('data-property-compact') !== value) row.setAttribute('data-property-compact', value)
    }
    if (stage === 4) narrowSelects(rows)
  }

  private collectRows(): HTMLElement[] {
    return [...this.panel.querySelectorAll<HTMLElement>(ROW)].filter(
      (row) => row.clientWidth > 0 && row.querySelector(MEASURED) !== null,
    )
  }

  private observeRows(rows: readonly HTMLElement[]) {
    const present = new Set(rows)
    for (const row of this.observedRows) if (!present.has(row)) this.sizes.unobserve(row)
    for (const row of rows) if (!this.observedRows.has(row)) this.sizes.observe(row)
    this.observedRows = present
  }

  /** Lines with a menu that aren't property rows take part as well. */
  private enrolSelectRows() {
    for (const select of this.panel.querySelectorAll(SELECT)) {
      const row = select.closest(`${ROW}, [data-row-line]`)
      if (!row) continue
      if (!row.hasAttribute('data-property-compact')) row.setAttribute('data-property-compact', String(this.stage))
      if (row.querySelector(LABEL)) continue
      const label = [...row.children].find((child) => !child.contains(select))
      label?.setAttribute('data-property-label', '')
    }
  }
}

/** Watches a panel and compacts its rows as far as its width needs it. Answers how to stop. */
export function compactPropertyRows(panel: HTMLElement | null): () => void {
  if (!panel) return () => {}
  const compactor = new RowCompactor(panel)
  return () => compactor.dispose()
}
