import type { FontAxis } from './font-file-parser.ts'
import { findBridgeVariableFont, findLocalVariableFont } from './font-discovery.ts'
import {
  bumpFamilyRevision,
  familyAxes,
  familyRecord,
  type FontBytesLoader,
  isContinuousFamily,
  registerParsedFont,
  setFamilyContinuity,
} from './font-registry.ts'

/** The family's font file, a variable one if there is any, or null. All callers share one search. */
export function loadFontFamilyBytes(family: string): Promise<ArrayBuffer | null> {
  const record = familyRecord(family)
  if (record.pendingBytes) return record.pendingBytes
  const pending: Promise<ArrayBuffer | null> = findFamilyBytes(family)
    .catch(() => null)
    .then((bytes) => {
      // A better loader may have come meanwhile, whose bytes then count.
      if (record.pendingBytes !== pending) return bytes
      record.bytes = bytes
      if (bytes) bumpFamilyRevision(family)
      else delete record.pendingBytes
      return bytes
    })
  record.pendingBytes = pending
  return pending
}

async function findFamilyBytes(family: string): Promise<ArrayBuffer | null> {
  const { loader } = familyRecord(family)
  if (loader?.continuous) {
    const bytes = await bytesFrom(loader.load)
    if (bytes) return bytes
  }
  const found = (await findBridgeVariableFont(family)) ?? (await findLocalVariableFont(family))
  if (found) {
    const { buffer, info } = found
    setFamilyContinuity(family, info.continuous)
    registerParsedFont(info, async () => buffer, family)
    if (info.continuous || !loader) return buffer
  }
  return loader ? bytesFrom(loader.load) : null
}

async function bytesFrom(load: FontBytesLoader): Promise<ArrayBuffer | null> {
  try {
    return (await load()) ?? null
  } catch {
    return null
  }
}

export function cachedFontBytes(family: string): ArrayBuffer | null {
  return familyRecord(family).bytes ?? null
}

/** Whether a search for the family's file has ended, with or without one. */
export function fontBytesProbed(family: string): boolean {
  return familyRecord(family).bytes !== undefined
}

export async function probeFamilyAxes(family: string): Promise<{ axes: FontAxis[]; continuous: boolean | undefined }> {
  await loadFontFamilyBytes(family)
  return { axes: familyAxes(family) ?? [], continuous: isContinuousFamily(family) }
}
