import { setTimeout as wait } from 'node:timers/promises'

/** A disk that has to wake up answers sooner. */
export const SILENCE_MS = 5000

/** A thread of this process waits for each of them. */
const owedAnswers = new Set<Promise<unknown>>()

export const isAnswerOwed = (): boolean => owedAnswers.size > 0

/**
 * What a disk answers, or the fallback when it says nothing: the system can take minutes to find out that a server has gone
 * away, or never does.
 */
export function unlessSilent<Answer>(
  answer: Promise<Answer>,
  fallback: Answer,
  patienceMs = SILENCE_MS,
): Promise<Answer> {
  const ended = new AbortController()
  const silence = wait(patienceMs, fallback, { ref: false, signal: ended.signal }).catch(() => fallback)
  owedAnswers.add(answer)
  const heard = answer.finally(() => {
    owedAnswers.delete(answer)
    ended.abort()
  })
  return Promise.race([heard, silence])
}
