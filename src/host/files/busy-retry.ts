import { setTimeout as wait } from 'node:timers/promises'

const BUSY_CODES = new Set(['EBUSY', 'EPERM', 'EACCES'])

/**
 * Repeats an operation while the system calls its file busy, as virus scanners and synchronised folders cause it: after
 * 150 ms, 300 ms and so on, also after the last attempt.
 */
export async function retryWhileBusy<Result>(
  attempts: number,
  operation: () => Promise<Result>,
  pause: (delayMs: number) => Promise<unknown> = wait,
): Promise<Result> {
  for (let attempt = 0; ; attempt++) {
    try {
      return await operation()
    } catch (error) {
      if (!BUSY_CODES.has(errorCode(error))) throw error
      await pause(150 * 2 ** attempt)
      if (attempt + 1 >= attempts) throw error
    }
  }
}

/** The system's code of a failure, or "UNKNOWN". */
export function errorCode(error: unknown): string {
  return (error as NodeJS.ErrnoException | null)?.code ?? 'UNKNOWN'
}
