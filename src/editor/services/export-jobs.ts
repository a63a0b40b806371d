import { createStore } from '../../base/observable-store.ts'

interface ExportJobHandle {
  cancel: () => void
  ended: Promise<void>
}

/** The renders that run. The window asks before it closes while there are any. */
export const ExportJobs = createStore<{ readonly jobs: readonly ExportJobHandle[] }>({ jobs: [] })

/** Answers the call that says that the render has ended. */
export function registerExportJob(cancel: () => void): () => void {
  let end = () => {}
  const ended = new Promise<void>((resolve) => {
    end = resolve
  })
  const job = { cancel, ended }
  ExportJobs.set(({ jobs }) => ({ jobs: [...jobs, job] }))
  return () => {
    ExportJobs.set(({ jobs }) => ({ jobs: jobs.filter((other) => other !== job) }))
    end()
  }
}

/** Stops every render and waits until nothing is left of them. */
export async function cancelAllExportJobs(): Promise<void> {
  const { jobs } = ExportJobs.get()
  for (const { cancel } of jobs) cancel()
  await Promise.all(jobs.map(({ ended }) => ended))
}
