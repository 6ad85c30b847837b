import { connect, createServer, type Socket } from 'node:net'
import type { BrowserContext, Page } from '@playwright/test'

/*
 * The world of people who are far away, whose browser is full or whose computer is slow. Each switch is an environment
 * variable, and CONTRIBUTING says how to set them.
 */

/** Milliseconds that everything takes between a page and the server, each way. */
const lag = Number(process.env.LAG ?? 0)
/** Characters that local storage still takes once somebody has signed in; 0 leaves it empty. */
const room = Number(process.env.FULL ?? 0)
/** How many times slower pages run. */
const slowness = Number(process.env.SLOW ?? 1)

/** How many times longer a journey may take for it. */
export const patience = lag || room || slowness > 1 ? 3 : 1

/** The port by which pages reach the server at the one given. */
export async function lineTo(port: number): Promise<{ port: number; stop(): void }> {
  if (!lag) return { port, stop() {} }
  const sockets = new Set<Socket>()
  const server = createServer({ allowHalfOpen: true }, (near) => {
    const far = connect({ port, host: '127.0.0.1', allowHalfOpen: true })
    passOn(near, far)
    passOn(far, near)
    for (const socket of [near, far]) sockets.add(socket.setNoDelay().once('close', () => sockets.delete(socket)))
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const stop = () => {
    server.close()
    for (const socket of sockets) socket.destroy()
  }
  return { port: (server.address() as { port: number }).port, stop }
}

/** Everything arrives later, and nothing overtakes what left before it. */
function passOn(from: Socket, to: Socket): void {
  const underWay: (() => unknown)[] = []
  let last = 0
  const later = (arrive: () => unknown) => {
    last = Math.max(last, Date.now() + lag * (0.75 + Math.random() / 2))
    underWay.push(arrive)
    setTimeout(() => underWay.shift()!(), last - Date.now())
  }
  from.on('data', (bytes) => later(() => to.writable && to.write(bytes)))
  from.on('end', () => later(() => to.end()))
  from.on('error', () => {}) // "close" follows
  from.on('close', (failed) => failed && later(() => to.destroy()))
}

/** Called before the first page of a browser profile loads the program. */
export async function worsen(context: BrowserContext): Promise<void> {
  if (room) await context.addInitScript(fillStorage, room)
  if (slowness <= 1) return
  const slowDown = async (page: Page) => {
    const tools = await context.newCDPSession(page)
    await tools.send('Emulation.setCPUThrottlingRate', { rate: slowness })
  }
  context.on('page', (page) => void slowDown(page).catch(() => {})) // it may have closed already
  await Promise.all(context.pages().map(slowDown))
}

/** Runs in each page, and fills the profile once: who has signed in has what the program can't start without. */
function fillStorage(left: number): void {
  const isSignedIn = () => {
    const keys = Object.keys(localStorage).join()
    return keys.includes('tremzorchat-account') && keys.includes('tremzorchat-omemo:')
  }
  const fill = () => {
    localStorage.setItem('filled', 'x'.repeat(left))
    for (let size = 2 ** 22; size >= 1; size /= 2)
      try {
        localStorage.setItem(`filler ${size}`, 'x'.repeat(size))
      } catch {
        // a smaller one may fit
      }
    localStorage.setItem('filled', '')
  }
  try {
    if (localStorage.getItem('filled') !== null) return
  } catch {
    return // a page without an address of its own
  }
  const watch = setInterval(() => {
    if (!isSignedIn()) return
    clearInterval(watch)
    fill()
  }, 50)
}
