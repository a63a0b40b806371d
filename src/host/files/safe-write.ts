import { createHash } from 'node:crypto'
import { access, type FileHandle, chown, open, readFile, realpath, rename, rm, stat } from 'node:fs/promises'
import { constants, type Stats } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { errorCode, retryWhileBusy } from './busy-retry.ts'
import { unlessSilent } from './silent-servers.ts'

const RENAME_ATTEMPTS = 6
const REFUSES_NEW_FILES = new Set(['EACCES', 'EPERM', 'EROFS'])
/** What tells this program from others that save to the same folder: machines of one name, and further user folders. */
const OWN_PLACE = [
  os.hostname(),
  ...Object.values(os.networkInterfaces()).flatMap((addresses) => addresses?.[0]?.mac ?? []),
  process.getuid?.(),
  process.env['QUORVEL_USER_FOLDER'],
].join('|')
const running = new Map<string, Promise<void>>()
let lastFollowed: Promise<unknown> = Promise.resolve()

interface WriteOptions {
  /** One of many pictures, which can be made again: the disk may write them in its own time, and the caller retries. */
  readonly isRender?: boolean
  /** Only its owner may read it, whatever the earlier file allowed. */
  readonly isPrivate?: boolean
}

/**
 * Replaces a file as a whole: whatever fails, and whenever the machine stops, the path holds either the old contents or
 * the new ones. Writes to one path follow each other.
 */
export async function writeFileSafely(
  filePath: string,
  contents: Uint8Array,
  options: WriteOptions = {},
): Promise<void> {
  // Through a link, the file that it leads to is replaced, not the link. Links are followed in the order of the calls.
  const earlierLink = unlessSilent(lastFollowed, null)
  const followed = earlierLink.then(() => realpath(filePath).catch(() => path.resolve(filePath)))
  lastFollowed = followed
  const target = await followed
  const earlier = running.get(target) ?? Promise.resolve()
  const own = earlier.catch(() => {}).then(() => replaceFile(target, contents, options))
  running.set(target, own)
  try {
    await own
  } finally {
    if (running.get(target) === own) running.delete(target)
  }
}

/** Resolves when no file is being written. */
export async function finishWrites(): Promise<void> {
  await Promise.allSettled(running.values())
}

async function replaceFile(target: string, contents: Uint8Array, { isRender, isPrivate }: WriteOptions) {
  const existing = await stat(target).catch(() => null)
  // The rename would fail after all has been written, on Windows with another reason.
  if (existing?.isDirectory()) throw Object.assign(new Error(`${target} is a folder.`), { code: 'EISDIR' })
  // A new file could take the place of one that the user has protected.
  if (existing) await access(target, constants.W_OK)
  const kept = isPrivate ? null : existing
  const sibling = siblingOf(target)
  let file: FileHandle
  try {
    // What a crash left under this name goes first. The flag refuses a link that someone puts in its place.
    await rm(sibling, { force: true })
    file = await open(sibling, 'wx', isPrivate ? 0o600 : kept ? kept.mode & 0o777 : 0o666)
  } catch (error) {
    if (!kept || !REFUSES_NEW_FILES.has(errorCode(error))) throw error
    return overwriteInPlace(target, contents)
  }
  try {
    try {
      // The mode given to `open` has passed the umask. Some file systems have no modes.
      if (kept) await file.chmod(kept.mode & 0o777).catch(() => {})
      await file.writeFile(contents)
      if (!isRender) await file.sync()
    } finally {
      await file.close()
    }
    if (kept) await keepOwners(sibling, kept)
    // Only Windows refuses for a moment.
    const isOnce = isRender || process.platform !== 'win32'
    await (isOnce ? rename(sibling, target) : retryWhileBusy(RENAME_ATTEMPTS, () => rename(sibling, target)))
  } catch (error) {
    await rm(sibling, { force: true }).catch(() => {})
    // In a shared folder, only its owner may replace a file that all may write.
    if (kept && process.platform !== 'win32' && errorCode(error) === 'EPERM') return overwriteInPlace(target, contents)
    // On Windows a file that another program holds open can't be replaced. One that is protected was refused before.
    const isHeld = process.platform === 'win32' && errorCode(error) === 'EPERM'
    throw isHeld ? Object.assign(new Error(`${target} is in use.`, { cause: error }), { code: 'EBUSY' }) : error
  }
  if (!isRender) await syncFolder(path.dirname(target))
}

/** Only an administrator may give a file away; a colleague can still keep it in its group. */
async function keepOwners(filePath: string, { uid, gid }: Stats) {
  await chown(filePath, uid, gid)
    .catch(() => chown(filePath, -1, gid))
    .catch(() => {})
}

/** One name for each file and program, so that a leftover is replaced by the next save. */
function siblingOf(target: string): string {
  const own = createHash('sha256').update(`${path.basename(target)}|${OWN_PLACE}`)
  return path.join(path.dirname(target), `.quorvel-${own.digest('hex').slice(0, 16)}.saving`)
}

/** For folders that let files be changed but not added. The earlier contents come back when the new ones don't fit. */
async function overwriteInPlace(target: string, contents: Uint8Array) {
  const earlier = await readFile(target)
  const file = await open(target, 'r+')
  try {
    try {
      await writeFromStart(file, contents)
    } catch (error) {
      await writeFromStart(file, earlier).catch(() => {})
      throw error
    }
  } finally {
    await file.close()
  }
}

async function writeFromStart(file: FileHandle, contents: Uint8Array) {
  await writeAll(file, contents, 0)
  await file.truncate(contents.length)
  await file.sync()
}

/** The system may take less than it's given, and tells the reason only when it's given the rest. */
export async function writeAll(file: FileHandle, data: Uint8Array, position: number) {
  for (let done = 0; done < data.length;) {
    done += (await file.write(data, done, data.length - done, position + done)).bytesWritten
  }
}

/** The new name lasts only once the folder is on the disk as well. Not every system offers that. */
async function syncFolder(folder: string) {
  const handle = await open(folder, 'r').catch(() => null)
  await handle?.sync().catch(() => {})
  await handle?.close().catch(() => {})
}
