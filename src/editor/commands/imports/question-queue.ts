import { createStore, type ReadableStore } from '../../../base/observable-store.ts'

interface Pending<Question, Answer> {
  id: number
  question: Question
  resolve: (answer: Answer | null) => void
}

/** Questions to the user, of which a dialog shows the first. The answer null means cancelled. */
interface QuestionQueue<Question, Answer> extends ReadableStore<{
  pending: readonly Pending<Question, Answer>[]
}> {
  ask: (question: Question) => Promise<Answer | null>
  answer: (answer: Answer | null) => void
}

export function createQuestionQueue<Question, Answer>(): QuestionQueue<Question, Answer> {
  const store = createStore<{ pending: readonly Pending<Question, Answer>[] }>({ pending: [] })
  let lastId = 0
  return {
    ...store,
    ask: (question) =>
      new Promise((resolve) => {
        store.set(({ pending }) => ({ pending: [...pending, { id: ++lastId, question, resolve }] }))
      }),
    answer(answer) {
      const [first, ...pending] = store.get().pending
      store.set({ pending })
      first?.resolve(answer)
    },
  }
}
