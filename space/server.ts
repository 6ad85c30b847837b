// Starts and stops a private XMPP server: a stock Prosody with our configuration, in a folder of its own.
import { spawn, spawnSync, type ChildProcessByStdio } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { existsSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { setTimeout as pause } from 'node:timers/promises'
import type { Readable } from 'node:stream'
import { tiedToUs } from '../tools/childProcess.js'
import { type Relay, startRelay } from './relay.ts'

export const domain = 'kavinta.test'

export interface Person {
  name: string
  password: string
}

export interface Space {
  /** Its data, its log, and the reports that people sent. */
  folder: string
  /** The first of five ports: +0 TCP, +1 http and ws, +2 https and wss, +3 components, +4 TURN. */
  port: number
  /** Makes accounts that are each other's contacts. */
  addPeople(people: Person[]): Promise<unknown>
  /** What no client may do, see modules/mod_test_control.lua. */
  control(command: 'inject' | 'recall' | 'cut' | 'kick' | 'circle' | 'xp', text: string): Promise<string>
  /** Stands still with all its connections open, until "thaw". */
  freeze(): void
  thaw(): void
  /** Stops the server, and starts it after that time with all that it stored. */
  restart(awayMs: number): Promise<void>
  /** Of the calls; only with `turn`. */
  relay?: Relay
  stop(): Promise<void>
}

export interface SpaceOptions {
  folder: string
  /** Of a free block. */
  port: number
  people?: Person[]
  forTests?: boolean
  /** Makes tests kind to profanity. It also lets everybody read keys that their owner published for contacts only. */
  oldClients?: boolean
  /** The largest file that it takes, in bytes. */
  fileLimit?: number
  /** With a relay for calls, which it then announces. */
  turn?: boolean
  /** It decides which of an account's devices has the voice. A cut connection then ends every call. */
  voiceOwner?: boolean
  /** It knows who has which cabin and who may speak there. Without it a stock server. */
  cabins?: boolean
  /** It counts experience and tells the levels of profiles. */
  evolution?: boolean
  /** With it the head of the space removes cabins and silences voices. Nobody can without one. */
  masterPassword?: string
}

/** Resolves when the server takes connections. */
export async function startSpace({
  folder,
  port,
  people = [],
  forTests = false,
  oldClients = forTests,
  fileLimit = 256 * 1024 ** 2,
  turn = false,
  voiceOwner = false,
  cabins = true,
  evolution = true,
  masterPassword = forTests ? 'master' : '',
}: SpaceOptions): Promise<Space> {
  for (const name of ['data', 'certs', 'installed']) mkdirSync(join(folder, name), { recursive: true })
  makeCertificate(join(folder, 'certs', domain))
  const code = import.meta.dirname
  const secret = randomBytes(16).toString('hex')
  const relay = turn ? await startRelay({ folder, port: port + 4, login: { secret } }) : undefined
  const [command, args] = tiedToUs('prosody', ['-F', '--config', join(code, 'prosody.cfg.lua')])
  const env = {
    ...process.env,
    SPACE_HOME: folder,
    SPACE_CODE: code,
    SPACE_DOMAIN: domain,
    SPACE_PORT: String(port),
    SPACE_PEOPLE: listPeople(people),
    SPACE_TESTED: forTests ? '1' : '0',
    SPACE_OLD_CLIENTS: oldClients ? '1' : '0',
    SPACE_FILE_LIMIT: String(fileLimit),
    SPACE_TURN_SECRET: turn ? secret : '',
    SPACE_VOICE_OWNER: voiceOwner ? '1' : '0',
    SPACE_CABINS: cabins ? '1' : '0',
    SPACE_EVOLUTION: evolution ? '1' : '0',
    SPACE_MASTER_PASSWORD: masterPassword,
  }
  const launch = async () => {
    // Ctrl+C is for us: the server ends when we say so.
    const server = spawn(command, args, { stdio: ['ignore', 'pipe', 'pipe'], detached: true, env })
    const ended = new Promise((resolve) => server.once('close', resolve))
    await untilReady(server)
    return { server, ended }
  }
  let running = await launch()
  const end = async () => {
    running.server.kill('SIGCONT') // a frozen one would not hear of its end
    running.server.kill()
    await running.ended
  }

  const control = async (name: string, body: string) => {
    const answer = await fetch(`http://127.0.0.1:${port + 1}/control/${name}`, { method: 'POST', body })
    const text = await answer.text()
    if (!answer.ok) throw new Error(`The local service refused "${name}": ${text}`)
    return text
  }
  return {
    folder,
    port,
    addPeople: (list) => control('people', listPeople(list)),
    control,
    freeze: () => void running.server.kill('SIGSTOP'),
    thaw: () => void running.server.kill('SIGCONT'),
    async restart(awayMs) {
      await end()
      await pause(awayMs)
      running = await launch()
    },
    relay,
    stop: async () => {
      await Promise.all([end(), relay?.stop()])
    },
  }
}

const listPeople = (people: Person[]) => people.map(({ name, password }) => `${name}:${password}`).join(' ')

/** Chromium's arguments that lead the service's real names to the server on this port. */
export function namesForBrowser(port: number, { outside }: { outside: 'reachable' | 'cut off' }): string[] {
  const rules = [`MAP ${domain} 127.0.0.1:${port + 2}`, `MAP *.${domain} 127.0.0.1:${port + 2}`]
  if (outside === 'cut off') rules.push('MAP * ~NOTFOUND', 'EXCLUDE localhost', 'EXCLUDE 127.0.0.1')
  return ['--ignore-certificate-errors', `--host-resolver-rules=${rules.join(', ')}`]
}

/** @param path without the ending */
export function makeCertificate(path: string, name = domain): void {
  if (existsSync(`${path}.crt`)) return
  const key = ['-newkey', 'ec', '-pkeyopt', 'ec_paramgen_curve:prime256v1', '-nodes', '-keyout', `${path}.key`]
  const names = ['-subj', `/CN=${name}`, '-addext', `subjectAltName=DNS:${name},DNS:*.${name}`]
  const made = spawnSync('openssl', ['req', '-x509', '-days', '3650', ...key, ...names, '-out', `${path}.crt`], {
    encoding: 'utf8',
  })
  if (made.status !== 0) throw new Error(`openssl made no certificate: ${made.error?.message ?? made.stderr}`)
}

function untilReady(server: ChildProcessByStdio<null, Readable, Readable>): Promise<void> {
  const said: string[] = []
  server.stderr.on('data', (text) => said.push(String(text)))
  return new Promise((resolve, reject) => {
    server.once('error', (error) => reject(new Error(`Prosody did not start: ${error.message}`)))
    server.once('close', (code) => reject(new Error(`Prosody ended with code ${code}\n${said.join('')}`)))
    createInterface(server.stdout).on('line', (line) => {
      if (line === 'ready') resolve()
      else said.push(`${line}\n`)
    })
  })
}
