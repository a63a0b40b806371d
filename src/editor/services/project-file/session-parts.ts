import type { Project } from '../../../document/records/document-types.ts'

/**
 * A session as it is stored: its project, with the key of a record of its own in the place of each layer and each colour
 * file. These are what is large, and few of them change at a time.
 */
interface SessionOutline {
  outline: Project
}

/** Earlier versions stored the project whole. */
export type StoredSession = SessionOutline | Project

function replaceParts(project: Project, replace: (part: unknown) => unknown): Project {
  const replaced = <Part>(parts: Part[]) => parts.map((part) => replace(part) as Part)
  const { compositions, lutFiles, colorManagement } = project
  const config = colorManagement?.config
  return {
    ...project,
    compositions: compositions.map((comp) => ({ ...comp, layers: replaced(comp.layers) })),
    ...(lutFiles && { lutFiles: replaced(lutFiles) }),
    ...(colorManagement &&
      config?.kind === 'custom' && {
        colorManagement: { ...colorManagement, config: { ...config, files: replaced(config.files) } },
      }),
  }
}

/** `keyOf` is told each part. */
export function outlineOf(project: Project, keyOf: (part: object) => string): SessionOutline {
  return { outline: replaceParts(project, (part) => keyOf(part as object)) }
}

export function partKeysOf(session: StoredSession | undefined): string[] {
  const keys: string[] = []
  if (session && 'outline' in session) replaceParts(session.outline, (key) => keys.push(key as string))
  return keys
}

export const assetsOf = (session: StoredSession) => ('outline' in session ? session.outline : session).assets

/** `parts` are in the order of `partKeysOf`. Throws when one is missing. */
export function joinSession(session: StoredSession, parts: readonly unknown[]): Project {
  if (!('outline' in session)) return session
  if (parts.includes(undefined)) throw new Error('A part of the autosaved session is missing.')
  let next = 0
  return replaceParts(session.outline, () => parts[next++])
}
