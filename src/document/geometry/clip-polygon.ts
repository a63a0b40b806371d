/** Keeps the part of a convex polygon where the distance isn't negative. It must change evenly along the sides. */
export function clipPolygon<Point extends { readonly [Axis in keyof Point]: number }>(
  polygon: readonly Point[],
  distanceOf: (point: Point) => number,
): Point[] {
  return polygon.flatMap((point, index) => {
    const before = polygon.at(index - 1)!
    const [here, there] = [distanceOf(point), distanceOf(before)]
    const isKept = here >= 0
    if (isKept === there >= 0) return isKept ? [point] : []
    const crossing = pointBetween(before, point, there / (there - here))
    return isKept ? [crossing, point] : [crossing]
  })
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
