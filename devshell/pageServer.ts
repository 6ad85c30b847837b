// Serves a built page to this machine, as a shell would: plain files, nothing cached.
import { createReadStream, statSync } from 'node:fs'
import { createServer, type RequestListener, type Server } from 'node:http'
import type { Socket } from 'node:net'
import { extname, join, normalize, sep } from 'node:path'

const types: Record<string, string> = {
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

/** @param folder the build */
export function pageFiles(folder: string): RequestListener {
  return (request, response) => {
    const file = requestedFile(folder, request.url ?? '/')
    const size = file && fileSize(file)
    if (!file || size === undefined) {
      response.writeHead(404).end()
      return
    }
    response.writeHead(200, {
      'content-type': types[extname(file)] ?? 'application/octet-stream',
      'content-length': size,
      'cache-control': 'no-store',
    })
    if (request.method === 'HEAD') response.end()
    else
      createReadStream(file)
        .on('error', () => response.destroy()) // a new version may just have taken its place
        .pipe(response)
  }
}

/** Nothing for an address that can't be read or leads out of the folder. */
function requestedFile(folder: string, address: string): string | undefined {
  try {
    const path = decodeURIComponent(new URL(address, 'http://localhost').pathname)
    const file = join(folder, normalize(path), path.endsWith('/') ? 'index.html' : '')
    return file.startsWith(folder + sep) ? file : undefined
  } catch {
    return undefined
  }
}

function fileSize(file: string): number | undefined {
  try {
    const found = statSync(file, { throwIfNoEntry: false })
    return found?.isFile() ? found.size : undefined
  } catch {
    return undefined // no file can have such a name
  }
}

export interface Listening {
  port: number
  server: Server
  stop(): Promise<void>
}

/** Listens on the first free port of those offered, to this machine only. */
export async function listen(handler: RequestListener, ports: Iterable<number>): Promise<Listening> {
  for (const port of ports) {
    const server = createServer(handler)
    const taken = await new Promise((resolve, reject) => {
      server.once('error', (error: NodeJS.ErrnoException) =>
        error.code === 'EADDRINUSE' ? resolve(true) : reject(error),
      )
      server.listen(port, '127.0.0.1', () => resolve(false))
    })
    if (taken) continue
    // The server forgets its web sockets, and would then wait for them.
    const sockets = new Set<Socket>()
    server.on('connection', (socket) => {
      sockets.add(socket)
      socket.once('close', () => sockets.delete(socket))
    })
    const stop = () =>
      new Promise<void>((resolve) => {
        server.close(() => resolve())
        for (const socket of sockets) socket.destroy()
      })
    return { port, server, stop }
  }
  throw new Error('All ports for local servers are taken')
}
