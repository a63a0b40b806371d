/** Keeps the part of a convex polygon where the distance isn't negative. It must change evenly along the sides. */
export function clipPolygon<Point extends { readonly [Axis in keyof Point]: number }>(
  polygon: readonly Point[],
  distanceOf: (point: Point) => number,
): Point[] {
  const kept: Point[] = []
  let before = polygon.at(-1)
  let there = before ? distanceOf(before) : 0
  for (const point of polygon) {
    const here = distanceOf(point)
    if (here >= 0 !== there >= 0) kept.push(pointBetween(before!, point, there / (there - here)))
    if (here >= 0) kept.push(point)
    before = point
    there = here
  }
  return kept
}

function pointBetween<Point extends { readonly [Axis in keyof Point]: number }>(
  from: Point,
  to: Point,
  fraction: number,
): Point {
  const between = { ...from } as { -readonly [Axis in keyof Point]: number }
  for (const axis in between) between[axis] = from[axis] + (to[axis] - from[axis]) * fraction
  return between as Point
}
