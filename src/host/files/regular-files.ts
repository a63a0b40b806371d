import { stat } from 'node:fs/promises'
import path from 'node:path'
import { SILENCE_MS, unlessSilent } from './silent-servers.ts'

interface SearchOptions {
  readonly patienceMs?: number
  /** Told of each folder that doesn't answer. */
  readonly onSilent?: (folder: string) => void
}

/** Folders that were asked and have said nothing yet. A silent one holds a thread, so it's asked once. */
const asked = new Map<string, Promise<boolean>>()

/**
 * Which of these paths name a file that can be read as such: no folder, device or pipe. What lies on a server that doesn't
 * answer counts as missing.
 */
export async function existingFiles(
  paths: readonly string[],
  { patienceMs = SILENCE_MS, onSilent }: SearchOptions = {},
): Promise<boolean[]> {
  const found = paths.map(() => false)
  const folders = new Map<string, number[]>()
  for (const [index, filePath] of paths.entries()) {
    const folder = path.dirname(filePath)
    const indices = folders.get(folder) ?? []
    folders.set(folder, indices)
    indices.push(index)
  }
  const search = async ([folder, indices]: [string, number[]]) => {
    let answers = 0
    const look = async (index: number) => {
      found[index] = await isRegularFile(paths[index]!)
      answers++
    }
    const isThere = await doesAnswer(folder, patienceMs)
    const all = isThere && Promise.all(indices.map(look)).then(() => true)
    // Many files may take long, as long as one after the other comes.
    for (let seen = -1; all && seen !== answers;) {
      seen = answers
      if (await unlessSilent(all, false, patienceMs)) return
    }
    onSilent?.(folder)
  }
  await Promise.all([...folders].map(search))
  return [...found]
}

function doesAnswer(folder: string, patienceMs: number): Promise<boolean> {
  const hasAnswered = () => asked.delete(folder)
  const answer = asked.get(folder) ?? stat(folder).then(hasAnswered, hasAnswered)
  asked.set(folder, answer)
  return unlessSilent(answer, false, patienceMs)
}

async function isRegularFile(filePath: string): Promise<boolean> {
  if (!path.isAbsolute(filePath)) return false
  return stat(filePath).then(
    (found) => found.isFile(),
    () => false,
  )
}
