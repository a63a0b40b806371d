// What page, worker and Node all have, for the folders that must run in each of them.
declare const console: {
  log(...values: unknown[]): void
  info(...values: unknown[]): void
  warn(...values: unknown[]): void
  error(...values: unknown[]): void
}
declare const performance: { now(): number }
declare function structuredClone<T>(value: T): T
declare function queueMicrotask(task: () => void): void
declare function setTimeout(task: () => void, delayMs?: number): unknown
declare function clearTimeout(timer: unknown): void
