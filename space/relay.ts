// STUN and TURN on this machine, with the logins that the XMPP server hands out.
import { type ChildProcess, spawn } from 'node:child_process'
import { createSocket } from 'node:dgram'
import { join } from 'node:path'
import { tiedToUs } from '../tools/childProcess.js'

export interface Relay {
  /** All calls through it lose their way for good, as when a phone changes its network. */
  stop(): Promise<void>
  start(): Promise<void>
}

interface RelayOptions {
  folder: string
  port: number
  /** A file of coturn's own with the secret in it, or the secret. */
  login: { config: string } | { secret: string }
}

/** For the relayed streams: eight people who talk to each other take most of them. */
const RELAY_PORTS = 150
/** Each block of ten ports has its own, below those that the system gives away. */
const firstRelayPort = (port: number) => 20_000 + Math.floor((port - 15_200) / 10) * RELAY_PORTS

/** Resolves when it answers: a silent one would let every call wait for it. */
export async function startRelay({ folder, port, login }: RelayOptions): Promise<Relay> {
  const lowest = firstRelayPort(port)
  const options = {
    'listening-ip': '127.0.0.1',
    'relay-ip': '127.0.0.1',
    'listening-port': port,
    'min-port': lowest,
    'max-port': lowest + RELAY_PORTS - 1,
    userdb: join(folder, 'turn.sqlite'),
    pidfile: join(folder, 'turn.pid'),
    'log-file': 'stdout',
  }
  const flags = ['allow-loopback-peers', 'no-tls', 'no-dtls', 'no-cli', 'no-multicast-peers']
  const known =
    'config' in login
      ? ['-c', login.config]
      : ['-n', '--use-auth-secret', `--static-auth-secret=${login.secret}`, '--realm=space']
  const args = [...known, ...flags.map((flag) => `--${flag}`)]
  for (const [name, value] of Object.entries(options)) args.push(`--${name}=${value}`)

  let server: ChildProcess
  let ended: Promise<unknown>
  const relay: Relay = {
    async start() {
      const [command, allArgs] = tiedToUs('turnserver', args)
      server = spawn(command, allArgs, { stdio: 'ignore', detached: true })
      ended = new Promise((resolve) => server.once('close', resolve).once('error', resolve))
      await answers(port, ended)
    },
    async stop() {
      server.kill()
      await ended
    },
  }
  await relay.start()
  return relay
}

/** Asks for our own address, as browsers do, until somebody tells it. */
async function answers(port: number, ended: Promise<unknown>): Promise<void> {
  const request = Buffer.from('000100002112a442'.padEnd(40, '0'), 'hex')
  const socket = createSocket('udp4')
  const asking = setInterval(() => socket.send(request, port, '127.0.0.1'), 20)
  try {
    const answer = new Promise((resolve) => socket.once('message', resolve))
    const over = ended.then(() => Promise.reject(new Error('The relay did not start: is coturn installed?')))
    await Promise.race([answer, over])
  } finally {
    clearInterval(asking)
    socket.close()
  }
}
