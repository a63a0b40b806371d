/** An element that lies over the whole window and takes the pointer. */
interface Blocker {
  desc: string
  zIndex: string
  coverage: string
  pointerEvents: string
}

interface InputDiagnosis {
  pointerEventsReachingRenderer: boolean
  pointerDownCount: number
  bodyPointerEvents: string
  htmlPointerEvents: string
  blockers: Blocker[]
  topmost: string[]
  likelyCause: string
}

const BLOCKING_COVERAGE = 0.9
/** Of the sample points from the window's edges, in pixels. */
const INSET = 40

/** As "div#root.a.b[data-x]". */
function describeElement(element: Element): string {
  const classes = [...element.classList].slice(0, 4).map((name) => `.${name}`)
  const data = element.getAttributeNames().filter((name) => name.startsWith('data-'))
  const id = element.id && `#${element.id}`
  return `${element.localName}${id}${classes.join('')}${data.length > 0 ? `[${data.slice(0, 3).join(',')}]` : ''}`
}

function findBlockers(hits: readonly (Element | null)[]): Blocker[] {
  const area = innerWidth * innerHeight
  if (area === 0) return []
  const underPoints = [...document.body.querySelectorAll('*')].filter((element) =>
    hits.some((hit) => element.contains(hit)),
  )
  return underPoints.flatMap((element) => {
    const { pointerEvents, visibility, position, zIndex } = getComputedStyle(element)
    const { width, height } = element.getBoundingClientRect()
    const share = (width * height) / area
    const isLaidOver = ['fixed', 'absolute', 'sticky'].includes(position) && share >= BLOCKING_COVERAGE
    if (!isLaidOver || pointerEvents === 'none' || visibility === 'hidden') return []
    return [{ desc: describeElement(element), zIndex, coverage: `${Math.round(100 * share)}%`, pointerEvents }]
  })
}

function likelyCauseOf(found: Omit<InputDiagnosis, 'likelyCause'>): string {
  if (found.pointerDownCount === 0) {
    return 'Operating system or host shell level — no pointer press has ever reached the page, so no element in it can be responsible.'
  }
  if (found.bodyPointerEvents === 'none') return 'DOM level — pointer-events disabled on body.'
  if (found.htmlPointerEvents === 'none') return 'DOM level — pointer-events disabled on html.'
  const names = found.blockers.map(({ desc }) => desc).join(', ')
  return names
    ? `Inconclusive — pointer events ARE reaching the renderer. Full-window elements exist (${names}) but may be the app's own layout.`
    : 'No DOM blocker found and pointer events ARE reaching the renderer. If clicks still do nothing, suspect a stuck pointer capture or a hit-test mismatch (window moved/scaled).'
}

/** What in the page could be swallowing the pointer. */
export function diagnoseInput(pointerDownCount: number): InputDiagnosis {
  const [width, height] = [innerWidth, innerHeight]
  const points = [
    [width / 2, height / 2],
    [INSET, height / 2],
    [width - INSET, height / 2],
    [width / 2, height - INSET],
  ] as const
  const hits = points.map(([x, y]) => document.elementFromPoint(x, y))
  const found = {
    pointerEventsReachingRenderer: pointerDownCount > 0,
    pointerDownCount,
    bodyPointerEvents: getComputedStyle(document.body).pointerEvents,
    htmlPointerEvents: getComputedStyle(document.documentElement).pointerEvents,
    blockers: findBlockers(hits),
    topmost: hits.map(
      (hit, index) => `(${points[index]!.map(Math.round).join(',')}) -> ${hit ? describeElement(hit) : 'null'}`,
    ),
  }
  return { ...found, likelyCause: likelyCauseOf(found) }
}

export function inputReportText(found: InputDiagnosis): string {
  const blockers = found.blockers.map(
    ({ desc, zIndex, coverage, pointerEvents }) =>
      `  - ${desc} [z=${zIndex}, covers=${coverage}, pointer-events=${pointerEvents}]`,
  )
  return [
    `Quorvel input diagnostic — ${new Date().toISOString()}`,
    `window ${innerWidth}x${innerHeight} @dpr ${devicePixelRatio}`,
    `userAgent: ${navigator.userAgent}`,
    '',
    `LIKELY CAUSE: ${found.likelyCause}`,
    '',
    `pointer events reaching renderer: ${found.pointerEventsReachingRenderer} (${found.pointerDownCount} seen)`,
    `body pointer-events: ${found.bodyPointerEvents}`,
    `html pointer-events: ${found.htmlPointerEvents}`,
    '',
    `full-window elements accepting pointer input (${blockers.length}):`,
    ...(blockers.length > 0 ? blockers : ['  (none)']),
    '',
    'topmost element at sample points:',
    ...found.topmost.map((line) => `  - ${line}`),
  ].join('\n')
}
