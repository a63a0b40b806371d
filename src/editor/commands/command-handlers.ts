/** Commands that belong to a part of the page, by id. Menus, the host and tests run the same one. */
const handlers = new Map<string, () => void>()

/** Answers what takes the handler back. */
export function registerCommandHandler(id: string, handler: () => void): () => void {
  handlers.set(id, handler)
  return () => {
    if (handlers.get(id) === handler) handlers.delete(id)
  }
}

/** Whether a part of the page offers the command now. */
export const isCommandAvailable = (id: string): boolean => handlers.has(id)

/** Does nothing while no part of the page offers the command. */
export function invokeCommand(id: string): void {
  handlers.get(id)?.()
}
