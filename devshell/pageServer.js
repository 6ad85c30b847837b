// Serves a built page to this machine, as a shell would: plain files, nothing cached.
import { createReadStream, statSync } from 'node:fs'
import { createServer } from 'node:http'
import { extname, join, normalize, sep } from 'node:path'

/** @type {Record<string, string>} */
const types = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.map': 'application/json',
  '.webmanifest': 'application/manifest+json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.webp': 'image/webp',
  '.ico': 'image/x-icon',
  '.mp3': 'audio/mpeg',
  '.wasm': 'application/wasm',
  '.woff2': 'font/woff2',
}

/**
 * @param {string} folder the build
 * @returns {import('node:http').RequestListener}
 */
export function pageFiles(folder) {
  return (request, response) => {
    const { pathname } = new URL(request.url ?? '/', 'http://localhost')
    const file = join(folder, normalize(decodeURIComponent(pathname)), pathname.endsWith('/') ? 'index.html' : '')
    const size = file.startsWith(folder + sep) ? fileSize(file) : undefined
    if (size === undefined) {
      response.writeHead(404).end()
      return
    }
    response.writeHead(200, {
      'content-type': types[extname(file)] ?? 'application/octet-stream',
      'content-length': size,
      'cache-control': 'no-store',
    })
    if (request.method === 'HEAD') response.end()
    else createReadStream(file).pipe(response)
  }
}

/** @param {string} file */
function fileSize(file) {
  const found = statSync(file, { throwIfNoEntry: false })
  return found?.isFile() ? found.size : undefined
}

/**
 * Listens on the first free port of those offered.
 * @param {import('node:http').RequestListener} handler
 * @param {Iterable<number>} ports
 * @returns {Promise<{ port: number, stop: () => Promise<void> }>}
 */
export async function listen(handler, ports) {
  for (const port of ports) {
    const server = createServer(handler)
    const taken = await new Promise((resolve, reject) => {
      server.once('error', (/** @type {NodeJS.ErrnoException} */ error) =>
        error.code === 'EADDRINUSE' ? resolve(true) : reject(error),
      )
      server.listen(port, '127.0.0.1', () => resolve(false))
    })
    if (taken) continue
    return {
      port,
      stop: () =>
        new Promise((resolve) => {
          server.close(() => resolve())
          server.closeAllConnections()
        }),
    }
  }
  throw new Error('All ports for local servers are taken')
}
