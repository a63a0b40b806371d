/*
 * Turns SVG path data into contours of vertices, and basic SVG shapes into path data that the same
 * parser reads. Path data is split into commands and then into groups of numbers, and each group
 * moves one pen. The pen turns quadratic curves and arcs into cubic ones, and keeps the current
 * place, the start of the contour and the last control point, on which relative and smooth
 * commands depend. A contour is handed over when a move, a close or the end of the data finishes
 * it.
 */
import type { Draft } from 'immer'
import { cornerVertex } from '../../../document/paths/path-model.ts'
import type { Contour, PathVertex, Vec2 } from '../../../document/records/value-types.ts'

/** How many numbers each command takes at a time. */
const ARGUMENTS: Readonly<Record<string, number>> = { M: 2, L: 2, H: 1, V: 1, C: 6, S: 4, Q: 4, T: 2, A: 7, Z: 0 }
/**
 * Sticky, as is the one for flags, so a match has to begin exactly at lastIndex and can't skip
 * over unreadable text.
 */
const NUMBER = /[\s,]*([-+]?(?:\d+\.?\d*|\.\d+)(?:e[-+]?\d+)?)/iy
/** Flags of arcs are often written without a gap after them. */
const FLAG = /[\s,]*([01])/y
const SAME_PLACE = 1e-9

/** The contours that the "d" attribute of an SVG path draws. Whatever follows an error is left out. */
export function parseSvgPathData(data: string): Contour[] {
  const pen = new ContourPen()
  // The letter "e" is no command, so exponents such as 1e1 stay within the numbers.
  const commands = [...data.matchAll(/([MLHVCSQTAZ])([^MLHVCSQTAZ]*)/gi)]
  if (commands[0]?.[1]?.toUpperCase() !== 'M') return []
  for (const [, letter = '', text = ''] of commands) {
    const command = letter.toUpperCase()
    const isRelative = letter !== command
    // Z takes no numbers, so readGroups returns no groups for it and drawCommand is never reached.
    if (command === 'Z') pen.close()
    readGroups(text, command).forEach((group, index) => {
      // Further pairs after a move are lines: "M0 0 10 0" draws from 0,0 to 10,0.
      const name = command === 'M' && index > 0 ? 'L' : command
      drawCommand(pen, name, group, isRelative)
    })
  }
  pen.finish()
  return pen.contours
}

/**
 * Stops at the first thing that doesn't match and drops a group that isn't full. A size of zero
 * skips the loop, which otherwise would never advance.
 */
function readGroups(text: string, command: string): number[][] {
  const size = ARGUMENTS[command]!
  const groups: number[][] = []
  let group: number[] = []
  for (let at = 0; size > 0;) {
    // The fourth and fifth numbers of an arc are single digits: "0 0110 0" reads as rotation 0,
    // flags 0 and 1, then 10 and 0.
    const isFlag = command === 'A' && (group.length === 3 || group.length === 4)
    const pattern = isFlag ? FLAG : NUMBER
    pattern.lastIndex = at
    const match = pattern.exec(text)
    if (!match) break
    at = pattern.lastIndex
    group.push(Number(match[1]))
    if (group.length < size) continue
    groups.push(group)
    group = []
  }
  return groups
}

function drawCommand(pen: ContourPen, command: string, group: readonly number[], isRelative: boolean): void {
  // Taken once per group, so control points and end are all relative to where the segment starts.
  const origin = isRelative ? pen.at : { x: 0, y: 0 }
  const point = (index: number): Vec2 => ({ x: origin.x + group[index]!, y: origin.y + group[index + 1]! })
  switch (command) {
    case 'M':
      return pen.moveTo(point(0))
    case 'L':
      return pen.lineTo(point(0))
    case 'H':
      return pen.lineTo({ x: origin.x + group[0]!, y: pen.at.y })
    case 'V':
      return pen.lineTo({ x: pen.at.x, y: origin.y + group[0]! })
    case 'C':
      return pen.cubicTo(point(0), point(2), point(4))
    case 'S':
      return pen.cubicTo(pen.reflected('cubic'), point(0), point(2))
    case 'Q':
      return pen.quadraticTo(point(0), point(2))
    case 'T':
      return pen.quadraticTo(pen.reflected('quadratic'), point(0))
    default:
      return pen.arcTo({ x: group[0]!, y: group[1]! }, group[2]!, group[3] === 1, group[4] === 1, point(5))
  }
}

const between = (a: Vec2, b: Vec2, share: number): Vec2 => ({
  x: a.x + (b.x - a.x) * share,
  y: a.y + (b.y - a.y) * share,
})
const isSamePlace = (a: Vec2, b: Vec2) => Math.abs(a.x - b.x) <= SAME_PLACE && Math.abs(a.y - b.y) <= SAME_PLACE

class ContourPen {
  readonly contours: Contour[] = []
  at: Vec2 = { x: 0, y: 0 }
  #start: Vec2 = { x: 0, y: 0 }
  #vertices: Draft<PathVertex>[] = []
  /** The control point before the current place, for smooth curves. */
  #control: { kind: 'cubic' | 'quadratic'; point: Vec2 } | null = null

  moveTo(point: Vec2): void {
    this.finish()
    this.#start = this.at = point
    this.#control = null
  }

  lineTo(point: Vec2): void {
    this.#begin()
    this.#vertices.push(cornerVertex(point.x, point.y))
    this.at = point
    this.#control = null
  }

  /**
   * Handles are stored relative to their own vertex. The outgoing one belongs to the vertex
   * already there, which #begin guarantees.
   */
  cubicTo(first: Vec2, second: Vec2, end: Vec2): void {
    this.#begin()
    const last = this.#vertices.at(-1)!
    last.out = { x: first.x - last.p.x, y: first.y - last.p.y }
    const arriving = { x: second.x - end.x, y: second.y - end.y }
    this.#vertices.push({ ...cornerVertex(end.x, end.y), in: arriving })
    this.at = end
    this.#control = { kind: 'cubic', point: second }
  }

  quadraticTo(control: Vec2, end: Vec2): void {
    // The equivalent cubic has its control points two thirds of the way to the quadratic one: from
    // 0,0 to 30,0 with control 15,30 they are 10,20 and 20,20.
    this.cubicTo(between(this.at, control, 2 / 3), between(end, control, 2 / 3), end)
    // Has to follow cubicTo, which records a cubic control point that a following T would not
    // accept.
    this.#control = { kind: 'quadratic', point: control }
  }

  reflected(kind: 'cubic' | 'quadratic'): Vec2 {
    const { at } = this
    // Without a preceding curve of the same kind, the control point is the current place itself.
    if (this.#control?.kind !== kind) return at
    return { x: 2 * at.x - this.#control.point.x, y: 2 * at.y - this.#control.point.y }
  }

  /** As the notes on implementing SVG have it. */
  arcTo(radii: Vec2, degrees: number, isLarge: boolean, isClockwise: boolean, end: Vec2): void {
    const start = this.at
    // Equal ends would make the division by squared below yield no usable centre.
    if (isSamePlace(start, end)) return
    let [rx, ry] = [Math.abs(radii.x), Math.abs(radii.y)]
    if (rx === 0 || ry === 0) return this.lineTo(end)
    const [cos, sin] = [Math.cos((degrees * Math.PI) / 180), Math.sin((degrees * Math.PI) / 180)]
    const [dx, dy] = [(start.x - end.x) / 2, (start.y - end.y) / 2]
    // Half the chord, turned into the ellipse's own axes.
    const [x, y] = [cos * dx + sin * dy, cos * dy - sin * dx]
    // Radii too short to reach both ends grow in proportion: 1 and 1 over a chord of 10 become 5
    // and 5, with the centre in the middle.
    const stretch = Math.max(1, Math.hypot(x / rx, y / ry))
    rx *= stretch
    ry *= stretch
    const squared = (x / rx) ** 2 + (y / ry) ** 2
    // Two ellipses fit through both ends; the flags choose the sign and so the centre. Rounding
    // may push the root's argument just below zero, hence the inner limit.
    const factor = (isLarge === isClockwise ? -1 : 1) * Math.sqrt(Math.max(0, 1 / squared - 1))
    const [cx, cy] = [(factor * rx * y) / ry, (-factor * ry * x) / rx]
    const from = Math.atan2((y - cy) / ry, (x - cx) / rx)
    let sweep = Math.atan2((-y - cy) / ry, (-x - cx) / rx) - from
    // Angles grow clockwise as y points down. A raw sweep of -π becomes π for a clockwise arc and
    // stays for the other direction.
    if (isClockwise && sweep < 0) sweep += 2 * Math.PI
    if (!isClockwise && sweep > 0) sweep -= 2 * Math.PI
    const middle = between(start, end, 0.5)
    const place = (px: number, py: number): Vec2 => ({
      x: middle.x + cos * (cx + rx * px) - sin * (cy + ry * py),
      y: middle.y + sin * (cx + rx * px) + cos * (cy + ry * py),
    })
    // One cubic covers at most a quarter turn. The small subtraction keeps rounding from adding a
    // third piece to a half circle.
    const pieces = Math.max(1, Math.ceil(Math.abs(sweep) / (Math.PI / 2) - 1e-9))
    const handle = (4 / 3) * Math.tan(sweep / pieces / 4)
    for (let piece = 0; piece < pieces; piece++) {
      const a = from + (sweep * piece) / pieces
      const b = from + (sweep * (piece + 1)) / pieces
      const first = place(Math.cos(a) - handle * Math.sin(a), Math.sin(a) + handle * Math.cos(a))
      const second = place(Math.cos(b) + handle * Math.sin(b), Math.sin(b) - handle * Math.cos(b))
      // The last piece ends on the given point, not a computed one, so rounding doesn't carry over
      // into later commands.
      this.cubicTo(first, second, piece === pieces - 1 ? end : place(Math.cos(b), Math.sin(b)))
    }
    this.#control = null
  }

  close(): void {
    this.finish(true)
    this.at = this.#start
    this.#control = null
  }

  /**
   * Contours with fewer than two vertices are dropped, so a move alone leaves nothing.
   */
  finish(closed = false): void {
    const vertices = this.#vertices
    this.#vertices = []
    if (vertices.length < 2) return
    const [first, last] = [vertices[0]!, vertices.at(-1)!]
    // A path that returns to its start before closing would have that vertex twice. The first one
    // takes over the incoming handle, so a curved last segment keeps its shape.
    if (closed && vertices.length > 2 && isSamePlace(first.p, last.p)) {
      first.in = last.in
      vertices.pop()
    }
    this.contours.push({ closed, vertices })
  }

  /**
   * The first vertex waits until something is drawn. After a close that is the contour's old
   * start, without another move.
   */
  #begin() {
    if (this.#vertices.length === 0) this.#vertices.push(cornerVertex(this.at.x, this.at.y))
  }
}

/** In the element's own pixels, whatever unit it is written in: backgrounds are often 100% wide. */
function lengthOf(element: Element, name: string): number {
  return (element as unknown as Partial<Record<string, SVGAnimatedLength>>)[name]?.baseVal.value ?? 0
}

/** The outline of an SVG element as path data; null for elements without one. */
export function svgShapeToPathData(element: Element): string | null {
  const read = (name: string) => lengthOf(element, name)
  switch (element.localName) {
    case 'path':
      return element.getAttribute('d')
    case 'rect':
      return rectangleData(element, read)
    case 'circle':
      return ellipseData(read('cx'), read('cy'), read('r'), read('r'))
    case 'ellipse':
      return ellipseData(read('cx'), read('cy'), read('rx'), read('ry'))
    case 'line':
      return `M${read('x1')} ${read('y1')}L${read('x2')} ${read('y2')}`
    case 'polyline':
    case 'polygon': {
      const numbers = (element.getAttribute('points') ?? '')
        .split(/[\s,]+/)
        .filter(Boolean)
        .map(Number)
      if (numbers.length < 4 || !numbers.every(Number.isFinite)) return null
      // An odd last coordinate has no partner and is dropped.
      const pairs = numbers.slice(0, numbers.length - (numbers.length % 2))
      return `M${pairs.join(' ')}${element.localName === 'polygon' ? 'Z' : ''}`
    }
    default:
      return null
  }
}

function rectangleData(element: Element, read: (name: string) => number): string | null {
  const [x, y, width, height] = [read('x'), read('y'), read('width'), read('height')]
  if (!(width > 0 && height > 0)) return null
  // A radius that isn't given takes the value of the other.
  const radius = (name: string, other: string) => read(element.hasAttribute(name) ? name : other)
  const rx = Math.min(width / 2, Math.max(0, radius('rx', 'ry')))
  const ry = Math.min(height / 2, Math.max(0, radius('ry', 'rx')))
  if (rx === 0 || ry === 0) return `M${x} ${y}h${width}v${height}h${-width}Z`
  const corner = (dx: number, dy: number) => `a${rx} ${ry} 0 0 1 ${dx} ${dy}`
  const [w, h] = [width - 2 * rx, height - 2 * ry]
  // Runs clockwise from the end of the upper left corner. A 10 by 6 rectangle at 0,0 with radii of
  // 2 starts "M2 0h6" and has upright sides of 2.
  return `M${x + rx} ${y}h${w}${corner(rx, ry)}v${h}${corner(-rx, ry)}h${-w}${corner(-rx, -ry)}v${-h}${corner(rx, -ry)}Z`
}

function ellipseData(cx: number, cy: number, rx: number, ry: number): string | null {
  if (!(rx > 0 && ry > 0)) return null
  // Two half turns, since an arc that ends where it starts draws nothing.
  return `M${cx + rx} ${cy}a${rx} ${ry} 0 0 1 ${-2 * rx} 0a${rx} ${ry} 0 0 1 ${2 * rx} 0Z`
}
