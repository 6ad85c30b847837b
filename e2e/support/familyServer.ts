// The server that deploy/ describes: its very files, with the ports, paths and secrets of this machine.
import { type ChildProcess, spawn, spawnSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { connect } from 'node:net'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { build } from 'vite'
import { listen } from '../../devshell/pageServer'
import { portBlocks } from '../../space/portBlocks'
import { startRelay } from '../../space/relay'
import { makeCertificate, type Person } from '../../space/server'
import { tiedToUs } from '../../tools/childProcess.js'

/** The one that the files name. */
export const familyDomain = 'family.example'

export interface FamilyServer {
  /** Chromium's arguments that lead its names to it. */
  browserArgs: string[]
  addPeople(people: readonly Person[]): void
  /** Every connection breaks. */
  restartNginx(): Promise<void>
  /** Runs the guide's commands for a backup. */
  backUp(): void
  /** The machine is lost: runs the guide's commands for the way back. */
  bringBack(): Promise<void>
  stop(): Promise<void>
}

export async function startFamilyServer(): Promise<FamilyServer> {
  const claim = await listen((_request, response) => response.end(), portBlocks())
  const port = { http: claim.port + 1, https: claim.port + 2, prosody: claim.port + 3, relay: claim.port + 4 }
  const folder = mkdtempSync(join(tmpdir(), 'family-'))
  const data = join(folder, 'prosody')
  for (const path of [data, join(folder, 'www')]) mkdirSync(path)
  const certificate = join(folder, familyDomain)
  makeCertificate(certificate, familyDomain)

  const adapt = (name: string, changes: Record<string, string | number>, frame = (text: string) => text) => {
    let text = readFileSync(resolve('deploy', name), 'utf8')
    for (const [theirs, ours] of Object.entries(changes)) {
      if (!text.includes(theirs)) throw new Error(`deploy/${name} says nothing of ${theirs}`)
      text = text.replaceAll(theirs, String(ours))
    }
    writeFileSync(join(folder, name), frame(text))
    return join(folder, name)
  }
  const settings = adapt('settings.cfg.lua', {
    5280: port.prosody,
    '/srv/tremzor/modules': resolve('space/modules'),
  })
  const prosodyFile = adapt(
    'prosody.cfg.lua',
    {
      SECRET: 'secret',
      '/srv/tremzor/deploy/settings.cfg.lua': settings,
      '/var/lib/prosody': data,
      '"turn." .. domain': '"127.0.0.1"', // calls don't ask the browser's own list of names
    },
    (text) => `run_as_root, data_path, pidfile = true, "${data}", "${folder}/prosody.pid"
turn_external_port = ${port.relay}
${text}`,
  )
  const nginxFile = adapt(
    'nginx.conf',
    {
      [`/etc/letsencrypt/live/${familyDomain}/fullchain.pem`]: `${certificate}.crt`,
      [`/etc/letsencrypt/live/${familyDomain}/privkey.pem`]: `${certificate}.key`,
      '/srv/tremzor/dist-web': `${folder}/www`,
      'listen [::]:': '# ', // not every machine has IPv6
      'listen 80;': `listen 127.0.0.1:${port.http};`,
      'listen 443 ': `listen 127.0.0.1:${port.https} `,
      5280: port.prosody,
    },
    (text) => `daemon off;
master_process off;
pid ${folder}/nginx.pid;
events {}
http {
include /etc/nginx/mime.types;
access_log off;
${['client_body', 'proxy', 'fastcgi', 'uwsgi', 'scgi'].map((kind) => `${kind}_temp_path ${folder}/${kind};`).join('\n')}
${text}}
`,
  )

  const startNginx = () => run('/usr/sbin/nginx', ['-c', nginxFile, '-e', 'stderr'], port.https)
  const startProsody = () => run('prosody', ['-F', '--config', prosodyFile], port.prosody)
  let prosody = await startProsody()
  let nginx = await startNginx()
  const relay = await startRelay({
    folder,
    port: port.relay,
    login: { config: adapt('turnserver.conf', { SECRET: 'secret', '0.0.0.0': '127.0.0.1' }) },
  })
  process.env.VITE_XMPP_DOMAIN = familyDomain
  await build({ mode: 'web', logLevel: 'error', build: { outDir: join(folder, 'www') } })
  delete process.env.VITE_XMPP_DOMAIN

  const here = `127.0.0.1:${port.https}`
  return {
    browserArgs: [
      '--ignore-certificate-errors',
      `--host-resolver-rules=MAP ${familyDomain} ${here}, MAP *.${familyDomain} ${here}, MAP * ~NOTFOUND`,
    ],
    addPeople(people) {
      for (const { name, password } of people) {
        const made = spawnSync('prosodyctl', ['--config', prosodyFile, 'register', name, familyDomain, password])
        if (made.status !== 0) throw new Error(`No account for ${name}: ${String(made.stdout)}${String(made.stderr)}`)
      }
    },
    async restartNginx() {
      await end(nginx)
      nginx = await startNginx()
    },
    backUp: () => follow('**A backup**', folder),
    async bringBack() {
      await end(prosody)
      writeFileSync(join(data, 'archive.sqlite-wal'), 'of the new machine')
      follow('**The way back.**', folder)
      prosody = await startProsody()
    },
    async stop() {
      await Promise.all([end(nginx), end(prosody), relay.stop()])
      await claim.stop()
      rmSync(folder, { recursive: true, force: true })
    },
  }
}

/** Runs the commands that the guide gives after these words, with this folder for those of the machine. */
function follow(words: string, folder: string): void {
  const [, after = ''] = readFileSync(resolve('deploy/README.md'), 'utf8').split(words)
  const [block = ''] = /\n(?: {4,}\S.*\n)+/.exec(after) ?? []
  const commands = block
    .replaceAll(/^ {4}/gm, '')
    .replaceAll(/.*systemctl.*\n/g, '')
    .replaceAll('ssh root@family.example ', '')
    .replaceAll(/\/var\/lib|\/root/g, folder)
    .replaceAll('prosody:', String(process.getuid!()))
  const done = spawnSync('bash', ['-ec', commands], { encoding: 'utf8', cwd: folder })
  if (done.status !== 0) throw new Error(`The guide's commands failed: ${commands}\n${done.stderr}`)
}

/** Resolves when it takes connections. */
async function run(program: string, args: string[], port: number): Promise<ChildProcess> {
  const [command, allArgs] = tiedToUs(program, args)
  const server = spawn(command, allArgs, { stdio: ['ignore', 'pipe', 'pipe'], detached: true })
  let said = ''
  for (const stream of [server.stdout, server.stderr]) stream.on('data', (text) => (said += text))
  while (!(await listensOn(port))) {
    if (server.exitCode !== null) throw new Error(`${program} ended:\n${said}`)
    await pause(50)
  }
  return server
}

const listensOn = (port: number) =>
  new Promise<boolean>((resolve) => {
    const socket = connect(port, '127.0.0.1')
    socket.once('error', () => resolve(false))
    socket.once('connect', () => {
      socket.destroy()
      resolve(true)
    })
  })

async function end(server: ChildProcess): Promise<void> {
  const ended = new Promise((resolve) => server.once('exit', resolve))
  if (server.exitCode === null && server.kill()) await ended
}
