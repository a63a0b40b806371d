/** Of ascending values, the last one up to a limit; 0 when all are beyond it. */
export function lastIndexAtOrBefore(values: ArrayLike<number>, limit: number): number {
  let low = 0
  let high = values.length - 1
  while (low < high) {
    const middle = (low + high + 1) >> 1
    if (values[middle]! <= limit) low = middle
    else high = middle - 1
  }
  return low
}
