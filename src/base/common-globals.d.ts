// What page, worker and Node all have, for the folders that must run in each of them.
declare const console: {
  log(...values: unknown[]): void
  info(...values: unknown[]): void
  warn(...values: unknown[]): void
  error(...values: unknown[]): void
}
declare const performance: { now(): number }
declare function structuredClone<T>(value: T): T
declare function atob(text: string): string
declare function btoa(binary: string): string
declare function queueMicrotask(task: () => void): void
declare function setTimeout(task: () => void, delayMs?: number): unknown
declare function clearTimeout(timer: unknown): void

interface AbortSignal {
  readonly aborted: boolean
  readonly reason: unknown
  throwIfAborted(): void
  addEventListener(type: 'abort', listener: () => void, options?: { once?: boolean }): void
  removeEventListener(type: 'abort', listener: () => void): void
}
declare const AbortSignal: { abort(reason?: unknown): AbortSignal; any(signals: AbortSignal[]): AbortSignal }
declare const AbortController: {
  new (): { readonly signal: AbortSignal; abort(reason?: unknown): void }
}
interface MessagePort {
  onmessage: ((event: { readonly data: unknown }) => void) | null
  postMessage(message: unknown): void
  close(): void
}
declare const MessageChannel: { new (): { readonly port1: MessagePort; readonly port2: MessagePort } }
/** As much of a file as shared contracts need; page, worker and Node each have the whole type. */
interface File {
  readonly name: string
  readonly size: number
}
