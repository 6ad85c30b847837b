// Debian's profanity, a terminal client by other people: whatever it can read, real clients can.
import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { type AddressInfo, connect } from 'node:net'
import { join } from 'node:path'
import { tiedToUs } from '../tools/childProcess.js'
import { domain, type Person } from './server.ts'

const patience = 15_000

export interface Profanity {
  /** Types a line, as at its prompt. */
  types(line: string): void
  /** Resolves with the match, once its chat logs hold one. */
  reads(pattern: RegExp): Promise<string>
  /** What it wrote down of its rooms: a line for each message. */
  roomLog(): string
  /** Its own log file, with every stanza. */
  logFile: string
  stop(): Promise<void>
}

/** It fetches and uploads files under the service's real name: a proxy leads that to the server's https port. */
async function startProxy(httpsPort: number) {
  const proxy = createServer().on('connect', (_request, from) => {
    const to = connect(httpsPort, '127.0.0.1', () => from.write('HTTP/1.1 200 OK\r\n\r\n'))
    from.pipe(to).pipe(from)
    for (const socket of [from, to]) socket.on('error', () => [from, to].forEach((end) => end.destroy()))
  })
  await once(proxy.listen(0, '127.0.0.1'), 'listening')
  return { address: `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`, stop: () => void proxy.close() }
}

/** Signs in and makes its encryption keys. The server has to run for tests: it then speaks the client's older ways. */
export async function startProfanity(person: Person, port: number, home: string): Promise<Profanity> {
  const data = join(home, '.local/share/profanity')
  for (const folder of [join(home, '.config/profanity'), data]) mkdirSync(folder, { recursive: true })
  const address = `${person.name}@${domain}`
  writeFileSync(
    join(home, '.config/profanity/profrc'),
    `[ui]
splash=false
beep=false
flash=false
[logging]
chlog=true
grlog=true
rotate=false
[connection]
reconnect=2
autoping=0
[omemo]
policy=always
trustmode=blind
log=on
`,
  )
  // "trust" takes the server's own certificate, for files too.
  writeFileSync(
    join(data, 'accounts'),
    `[${address}]
enabled=true
jid=${address}
resource=profanity
server=127.0.0.1
port=${port}
password=${person.password}
tls.policy=trust
muc.service=groups.${domain}
muc.nick=${person.name}
presence.last=online
presence.login=online
`,
  )

  const proxy = await startProxy(port + 2)

  // It wants a terminal, which "script" makes.
  const [command, args] = tiedToUs('script', [
    '-qfc',
    `stty rows 40 cols 150; profanity -l DEBUG -a ${address}`,
    '/dev/null',
  ])
  const client: ChildProcessWithoutNullStreams = spawn(command, args, {
    env: { HOME: home, PATH: process.env.PATH, TERM: 'xterm', LANG: 'C.UTF-8', https_proxy: proxy.address },
  })
  const ended = new Promise((resolve) => client.once('close', resolve))
  let screen = ''
  client.stdout.on('data', (text) => (screen = (screen + text).slice(-20_000)))

  const until = async (holds: () => boolean, description: string) => {
    const deadline = Date.now() + patience
    while (!holds()) {
      if (Date.now() > deadline) throw new Error(`profanity never ${description}. Its screen:\n${screen}`)
      await new Promise((resolve) => setTimeout(resolve, 50))
    }
  }
  const logged = (folder: string) =>
    readdirSync(folder, { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile() && entry.name.endsWith('.log'))
      .map((entry) => readFileSync(join(entry.parentPath, entry.name), 'utf8'))
      .join('\n')

  const rooms = join(data, 'chatlogs', address.replace('@', '_at_'), 'rooms')
  const profanity: Profanity = {
    types: (line) => void client.stdin.write(`${line}\r`),
    async reads(pattern) {
      await until(() => pattern.test(logged(data)), `read ${pattern}`)
      return pattern.exec(logged(data))![0]
    },
    roomLog: () => (existsSync(rooms) ? logged(rooms) : ''),
    logFile: join(data, 'logs/profanity.log'),
    async stop() {
      client.kill()
      await ended
      proxy.stop()
    },
  }
  // As a script run at login, the next line breaks its connection with newer versions of its XML library.
  await until(() => screen.includes('logged in successfully'), 'signed in')
  profanity.types('/omemo gen')
  await until(() => screen.includes('Blind trust'), 'made its keys') // it then knows its own device from the server
  return profanity
}
