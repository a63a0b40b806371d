/*
 * Turns a request's path into a file below the root and sends it with a content type and a caching
 * rule. HTML is read whole, because the nonce of this start has to be filled in; other files are
 * streamed from the disk.
 */
import { createReadStream } from 'node:fs'
import { readFile, stat } from 'node:fs/promises'
import type { ServerResponse } from 'node:http'
import path from 'node:path'
import { pipeline } from 'node:stream'
import { NONCE_PLACEHOLDER } from './content-policy.ts'

const types: Readonly<Record<string, string>> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.map': 'application/json',
  '.wasm': 'application/wasm',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.webp': 'image/webp',
  '.woff2': 'font/woff2',
  '.ttf': 'font/ttf',
  '.otf': 'font/otf',
  '.txt': 'text/plain; charset=utf-8',
}

/** Serves one file of the built pages. Addresses that end in "/" name the entry page of that folder. */
export async function servePageFile(root: string, pathname: string, nonce: string, response: ServerResponse) {
  // The slash in front lets normalize swallow leading parent steps: "/..%2fprivate.txt" becomes
  // "/private.txt" below the root. A malformed escape such as "/%" throws here, which PageServer
  // answers with 400.
  const file = path.resolve(root, `.${path.posix.normalize(`/${decodeURIComponent(pathname)}`)}`)
  const target = pathname.endsWith('/') ? path.join(file, 'index.html') : file
  // The separator matters: without it a sibling folder "page-old" would pass for "page". The root
  // must be absolute and resolved for this comparison.
  if (target.includes('\0') || (target !== root && !target.startsWith(root + path.sep))) {
    response.writeHead(403).end('Forbidden')
    return
  }
  const found = await stat(target).catch(() => null)
  if (!found?.isFile()) {
    response.writeHead(404).end()
    return
  }
  const extension = path.extname(target)
  response.setHeader('Content-Type', types[extension] ?? 'application/octet-stream')
  // The names of built assets change with their contents.
  response.setHeader('Cache-Control', pathname.startsWith('/assets/') ? 'max-age=31536000, immutable' : 'no-cache')
  if (extension === '.html') {
    response.end((await readFile(target, 'utf8')).replaceAll(NONCE_PLACEHOLDER, nonce))
    return
  }
  response.setHeader('Content-Length', found.size)
  pipeline(createReadStream(target), response, () => {})
}
