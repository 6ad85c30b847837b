// Stands in for the desktop shell: hosts the built page, hands it the shell's bridge and keeps its files in one folder.
import { randomBytes } from 'node:crypto'
import { readFileSync } from 'node:fs'
import type { RequestListener } from 'node:http'
import { join, resolve } from 'node:path'
import { WebSocketServer, type WebSocket } from 'ws'
import { handOverChats, shellMembers, type Tell } from './members'
import type { ShellNetwork } from './netFetch'
import { listen, pageFiles } from './pageServer'
import { isSameUser } from './sameUser'

export interface DevShell {
  address: string
  /** The latest calls of the page, oldest first. */
  calls: { member: string; args: unknown[] }[]
  /** What a member answers from now on instead of doing its work. */
  answers: Map<string, unknown>
  /** Fires an event of the shell. */
  tell: Tell
  /** Asks the page to save what it holds, as the shell does before it quits; resolves when the page is done. */
  flush(): Promise<void>
  stop(): Promise<void>
}

export interface DevShellOptions {
  folder: string
  ports: Iterable<number>
  network: ShellNetwork
  /** The folder of the built page; `dist` without it. */
  build?: string
}

const PATIENCE_MS = 5_000

export async function startDevShell({ folder, ports, network, build = 'dist' }: DevShellOptions): Promise<DevShell> {
  const token = randomBytes(16).toString('hex')
  const pages = new Set<WebSocket>()
  const calls: DevShell['calls'] = []
  const answers = new Map<string, unknown>()
  const say = (message: object) => pages.forEach((page) => page.send(JSON.stringify(message)))
  const tell: Tell = (event, value) => say({ event, value })
  let flushed = () => {}
  const members = new Map<string, (...args: never[]) => unknown>(Object.entries(shellMembers(folder, network, tell)))

  const site = await listen(pageWithBridge(resolve(build), token, [...members.keys()]), ports)
  site.server.on('connection', (socket) => {
    if (!isSameUser(socket)) socket.destroy()
  })
  const host = `localhost:${site.port}`
  members.set('flushed', () => flushed()) // the page's answer to "appFlush"

  const perform = async ({ id, member, args }: PageCall, page: WebSocket) => {
    if (answers.has(member)) return answers.get(member)
    if (member === 'historyGetAll')
      return handOverChats(folder, args[0] as string, (chat) =>
        page.send(Buffer.concat([Buffer.from(`{"id":${id},"chat":`), chat, Buffer.from('}')]), { binary: false }),
      )
    return members.get(member)?.(...(args as never[]))
  }

  new WebSocketServer({
    server: site.server,
    maxPayload: 512 * 1024 * 1024,
    verifyClient: ({ origin, req }: { origin: string; req: { url?: string } }) =>
      origin === `http://${host}` && req.url === `/shell?token=${token}`,
  }).on('connection', (page) => {
    pages.add(page)
    page.on('close', () => {
      pages.delete(page)
      if (pages.size === 0) flushed()
    })
    let announced: PageCall | undefined
    page.on('message', (data: Buffer) => {
      const call = announced ?? (JSON.parse(data.toString('utf8')) as PageCall)
      if (announced) call.args.push(data)
      else if (call.bytesFollow) return void (announced = call)
      announced = undefined
      calls.push({ member: call.member, args: data.length > 1024 ** 2 ? [] : call.args }) // not the files themselves
      if (calls.length > 2000) calls.splice(0, 1000) // a session of a whole day must not fill the memory
      perform(call, page).then(
        (result = null) => page.send(JSON.stringify({ id: call.id, result })),
        (error: Error) => page.send(JSON.stringify({ id: call.id, error: error.message })),
      )
    })
  })

  return {
    address: `http://${host}/`,
    calls,
    answers,
    tell,
    async flush() {
      if (pages.size === 0) return
      await new Promise<void>((done) => {
        flushed = done
        setTimeout(done, PATIENCE_MS).unref()
        say({ event: 'appFlush' })
      })
    },
    stop: () => site.stop(),
  }
}

interface PageCall {
  id: number
  member: string
  args: unknown[]
  /** The last argument comes in a frame of its own. */
  bytesFollow: boolean
}

function pageWithBridge(folder: string, token: string, members: string[]): RequestListener {
  const files = pageFiles(folder)
  const script = `<script src="/shell/bridge.js" data-token="${token}" data-members="${members.join(' ')}"></script>`
  return (request, response) => {
    const path = (request.url ?? '/').split('?')[0]
    if (path === '/shell/bridge.js') {
      response.writeHead(200, { 'content-type': 'text/javascript; charset=utf-8' })
      const scripts = ['desktop.js', 'screens.js', 'bridge.js'].map((name) =>
        readFileSync(join(import.meta.dirname, name), 'utf8'),
      )
      response.end(scripts.join('\n'))
    } else if (path === '/' || path === '/index.html') {
      const html = readFileSync(join(folder, 'index.html'), 'utf8')
      response.writeHead(200, {
        'content-type': 'text/html; charset=utf-8',
        'cache-control': 'no-store',
        'content-security-policy': "frame-ancestors 'none'", // the program signs in by itself, in a foreign page too
      })
      response.end(html.replace('<head>', `<head>${script}`))
    } else files(request, response)
  }
}
