// Debian's profanity, a terminal client by other people: whatever it can read, real clients can.
import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process'
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { tiedToUs } from '../tools/childProcess.js'
import { domain, type Person } from './server.ts'

const patience = 15_000

export interface Profanity {
  /** Types a line, as at its prompt. */
  types(line: string): void
  /** Resolves once its chat logs hold a line that matches. */
  reads(pattern: RegExp): Promise<void>
  stop(): Promise<void>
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
[omemo]
policy=always
trustmode=blind
log=on
`,
  )
  writeFileSync(
    join(data, 'accounts'),
    `[${address}]
enabled=true
jid=${address}
resource=profanity
server=127.0.0.1
port=${port}
password=${person.password}
tls.policy=disable
muc.service=groups.${domain}
muc.nick=${person.name}
presence.last=online
presence.login=online
`,
  )

  // It wants a terminal, which "script" makes.
  const [command, args] = tiedToUs('script', [
    '-qfc',
    `stty rows 40 cols 150; profanity -l DEBUG -a ${address}`,
    '/dev/null',
  ])
  const client: ChildProcessWithoutNullStreams = spawn(command, args, {
    env: { HOME: home, PATH: process.env.PATH, TERM: 'xterm', LANG: 'C.UTF-8' },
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

  const profanity: Profanity = {
    types: (line) => void client.stdin.write(`${line}\r`),
    reads: (pattern) => until(() => pattern.test(logged(data)), `read ${pattern}`),
    async stop() {
      client.kill()
      await ended
    },
  }
  // As a script run at login, the next line breaks its connection with newer versions of its XML library.
  await until(() => screen.includes('logged in successfully'), 'signed in')
  profanity.types('/omemo gen')
  await until(() => screen.includes('Blind trust'), 'made its keys') // it then knows its own device from the server
  return profanity
}
