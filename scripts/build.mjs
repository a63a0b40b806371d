import { execFileSync } from 'node:child_process'
import { createHash, randomUUID } from 'node:crypto'
import {
  accessSync,
  constants,
  existsSync,
  mkdirSync,
  readdirSync,
  renameSync,
  rmSync,
  statSync,
  utimesSync,
} from 'node:fs'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'

const folder = 'build'
/** A running application marks its build every few minutes; one that nobody marked for this long is not read any more. */
const KEPT_MS = 20 * 60 * 1000
const RENAME_BUDGET_MS = 15_000

/**
 * Builds page and host unless that was done for these very sources, and answers the build's folder. Each build has a
 * folder of its own, so that starts and tests beside each other, and a running application, keep their files.
 */
export async function ensureBuild() {
  const target = path.join(folder, `app-${stampOfSources()}`)
  if (existsSync(target)) {
    markAsUsed(target)
    return target
  }
  checkWritable()
  console.log('Building the editor …')
  const unfinished = path.join(folder, `unfinished-${randomUUID()}`)
  // Whoever starts it: tests and shells may ask for development, in which the page is several times slower.
  const env = { ...process.env, NODE_ENV: 'production' }
  execFileSync(process.execPath, [path.join(import.meta.dirname, 'bundle.mjs'), unfinished], { stdio: 'inherit', env })
  await publishBuild(unfinished, target)
  removeOldBuilds(target)
  return target
}

/** Only its owner may. Others can read a build as well, and it's kept long enough for that. */
function markAsUsed(build) {
  try {
    utimesSync(build, new Date(), new Date())
  } catch {
    // It is only removed sooner.
  }
}

/** Fails with a sentence where a person may only read the program. */
function checkWritable() {
  try {
    mkdirSync(folder, { recursive: true })
    accessSync(folder, constants.W_OK)
  } catch (cause) {
    const place = path.resolve(folder)
    throw new Error(`The editor must be built first, and you may not write to ${place}.`, { cause })
  }
}

/** Windows renames no folder in which a virus scanner or the search index still reads a file. */
export async function publishBuild(unfinished, target, { rename = renameSync, budgetMs = RENAME_BUDGET_MS } = {}) {
  for (const limit = Date.now() + budgetMs; ; await wait(100)) {
    try {
      return rename(unfinished, target)
    } catch (cause) {
      // Another start has built the same.
      if (existsSync(target)) return removeBuild(unfinished)
      if (['EPERM', 'EACCES', 'EBUSY'].includes(cause.code) && Date.now() < limit) continue
      throw new Error(`The finished build could not be renamed to ${target}: ${cause.message}`, { cause })
    }
  }
}

/** One that is still being read stays until a later start. */
function removeBuild(build) {
  try {
    rmSync(build, { recursive: true, force: true, maxRetries: 5 })
  } catch {
    // It only takes room.
  }
}

function stampOfSources() {
  const hash = createHash('sha1').update(process.version)
  // Settings that are built into the page.
  hash.update(JSON.stringify(Object.entries(process.env).filter(([name]) => name.startsWith('VITE_PROJECT_KEY'))))
  const settings = readdirSync('.').filter((name) => name.startsWith('.env'))
  const sources = ['src', 'vendor', 'public', 'tools'].flatMap((name) =>
    readdirSync(name, { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile() && !/\.(test|bench)\.tsx?$/.test(entry.name))
      .map((entry) => path.join(entry.parentPath, entry.name)),
  )
  for (const file of [...sources.sort(), ...settings, 'index.html', 'vite.config.ts', 'package-lock.json']) {
    const { size, mtimeMs } = statSync(file)
    hash.update(`${file} ${size} ${mtimeMs}\n`)
  }
  return hash.digest('hex').slice(0, 16)
}

function removeOldBuilds(current) {
  // Helper programs have their places beside the builds.
  for (const name of readdirSync(folder).filter((entry) => /^(app|unfinished)-/.test(entry))) {
    const build = path.join(folder, name)
    const age = Date.now() - (statSync(build, { throwIfNoEntry: false })?.mtimeMs ?? Date.now())
    if (build !== current && age > KEPT_MS) removeBuild(build)
  }
}
