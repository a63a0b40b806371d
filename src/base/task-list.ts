import { createStore } from './observable-store.ts'

export interface BackgroundTask {
  readonly id: number
  readonly label: string
  /** 0 to 1; null when unknown. */
  readonly progress: number | null
  /** The editor takes no input while such a task runs. */
  readonly blocking?: true
  readonly detail?: string
}

export interface TaskHandle {
  update(progress: number, detail?: string): void
  done(): void
}

/** Long work that the status bar shows. Change it through `startTask` and `runAsTask`. */
export const TaskList = createStore<{ readonly tasks: readonly BackgroundTask[] }>({ tasks: [] })

let lastId = 0

export function startTask(
  label: string,
  progress: number | null = null,
  { blocking = false }: { blocking?: boolean } = {},
): TaskHandle {
  const id = ++lastId
  const task: BackgroundTask = { id, label, progress, ...(blocking && { blocking: true }) }
  TaskList.set(({ tasks }) => ({ tasks: [...tasks, task] }))
  return {
    update(newProgress, detail) {
      const change = { progress: Math.min(1, Math.max(0, newProgress)), ...(detail !== undefined && { detail }) }
      TaskList.set(({ tasks }) => ({
        tasks: tasks.map((other) => (other.id === id ? { ...other, ...change } : other)),
      }))
    },
    done() {
      TaskList.set(({ tasks }) => ({ tasks: tasks.filter((other) => other.id !== id) }))
    },
  }
}

/** Shows the label while the job runs. The job may report its progress through the handle. */
export async function runAsTask<Result>(
  label: string,
  job: (task: TaskHandle) => Result | PromiseLike<Result>,
): Promise<Result> {
  const task = startTask(label)
  try {
    return await job(task)
  } finally {
    task.done()
  }
}
