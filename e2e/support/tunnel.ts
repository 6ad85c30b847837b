import { createServer } from 'node:http'
import { type AddressInfo, connect } from 'node:net'
import type { Duplex } from 'node:stream'
import { domain } from '../../space/server'

/** A line that goes into a tunnel: everything stands still there, and nothing is refused. */
export interface Tunnel {
  /** For `opens` of everybody who travels on it. */
  way: { proxy: { server: string; bypass: string } }
  enter(): void
  leave(): void
}

/** @param port where the server is reached */
export async function digTunnel(port: number): Promise<Tunnel & { stop(): void }> {
  const pairs = new Set<[Duplex, Duplex]>()
  let isInside = false
  const join = ([near, far]: [Duplex, Duplex]) => void near.pipe(far).pipe(near)
  const part = (pair: [Duplex, Duplex]) => pair.forEach((socket) => socket.unpipe().pause())
  const server = createServer((_request, response) => response.writeHead(502).end())
  server.on('connect', ({ url = '' }, near: Duplex) => {
    if (!url.split(':')[0]!.endsWith(domain)) return void near.end('HTTP/1.1 502 Cut off\r\n\r\n')
    const far = connect({ port, host: '127.0.0.1' })
    const pair: [Duplex, Duplex] = [near, far]
    pairs.add(pair)
    for (const socket of pair) {
      socket.on('error', () => {}) // "close" follows
      socket.on('close', () => pairs.delete(pair) && pair.forEach((each) => each.destroy()))
    }
    near.write('HTTP/1.1 200 OK\r\n\r\n')
    if (!isInside) join(pair)
  })
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  return {
    way: { proxy: { server: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, bypass: 'localhost' } },
    enter() {
      isInside = true
      pairs.forEach(part)
    },
    leave() {
      isInside = false
      pairs.forEach(join)
    },
    stop() {
      server.close()
      for (const pair of pairs) pair.forEach((socket) => socket.destroy())
    },
  }
}
