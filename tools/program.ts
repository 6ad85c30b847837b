// The program with all that it needs around it: the local service, a shell, a window.
import { spawn } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { build } from 'vite'
import { listen, pageFiles } from '../devshell/pageServer'
import { startDevShell } from '../devshell/server'
import { domain, namesForBrowser, startSpace } from '../space/server'
import { tiedToUs } from './childProcess.js'
import { browserNames, findCommand } from './findCommand.js'

const data = resolve('.data')
const masterPassword = 'master'
const people = ['anna', 'boris', 'clara'].map((name) => ({ name, password: 'secret' }))

/** Ends what was started, last first. */
const endings: (() => unknown)[] = []

export async function startProgram({ web, fresh }: { web: boolean; fresh: boolean }): Promise<void> {
  endWithNpm()
  const port = await claimPorts(fresh)
  const pagePort = port + (web ? 7 : 6)
  const free = await listen(() => {}, [pagePort]).catch(() => giveUp('The program runs already.'))
  await free.stop() // asked before the build, which would replace the files of the window that runs
  await build({ mode: web ? 'web' : 'production', logLevel: 'error' })
  const page = await servePage(port, pagePort, web)
  console.log(`\nTremzor runs at ${page.address}`)
  const signedIn = await fetch(`http://127.0.0.1:${port + 2}/people`).then((answer) => answer.text())
  for (const { name, password } of people) {
    const state = signedIn && (signedIn.split(' ').includes(name) ? ' – signed in' : ' – free')
    console.log(`  account ${name}@${domain}, password ${password}${state}`)
  }
  console.log(`  master password of the space: ${masterPassword}`)
  console.log(`  relay that binds a Telegram account: https://relay.${domain}`)
  if (!web) console.log('They are each other’s contacts. For a second window run "npm run start:web" beside this.')

  const profile = join(data, web ? 'browser-web' : 'browser')
  const [browser, args] = browserCommand(port, page.address, profile)
  if (process.env.DISPLAY || process.env.WAYLAND_DISPLAY) openWindow(browser, args, profile)
  else console.log(`There is no display here. Where there is one: ${browser} ${args.map(quoted).join(' ')}`)
  endings.push(() => page.flush())
  console.log('Ctrl+C ends it.')
}

/**
 * Each clone keeps its ten ports, because the browser keeps the page's data by its address. Answers the first one.
 * When this clone runs already, with the other kind of page, both share its local service.
 */
async function claimPorts(fresh: boolean): Promise<number> {
  const note = join(data, 'port')
  const kept = existsSync(note) ? Number(readFileSync(note, 'utf8')) : undefined
  if (kept && (await runsAt(kept))) {
    if (fresh) giveUp('The program still runs: end it before you begin anew.')
    return kept
  }
  if (fresh) rmSync(data, { recursive: true, force: true })
  const blocks = Array.from({ length: 10 }, (_, n) => 15_200 + n * 10)
  const claim = await listen((_, response) => response.end(data), kept && !fresh ? [kept] : blocks).catch(() =>
    giveUp(
      `Another program uses the ports from ${kept ?? blocks[0]} on. End it, or begin anew: npm start -- --fresh (deletes what you wrote)`,
    ),
  )
  endings.push(() => claim.stop())
  mkdirSync(data, { recursive: true })
  writeFileSync(note, String(claim.port))
  const space = await startSpace({
    folder: join(data, 'space'),
    port: claim.port + 1,
    people,
    turn: true,
    voiceOwner: true,
    masterPassword,
  })
  endings.push(() => space.stop())
  return claim.port
}

const runsAt = (port: number) =>
  fetch(`http://127.0.0.1:${port}`).then(
    async (answer) => (await answer.text()) === data,
    () => false,
  )

/** Serves the page, in the desktop shell or plain. "flush" lets the program save what it holds. */
async function servePage(
  port: number,
  pagePort: number,
  web: boolean,
): Promise<{ address: string; flush(): Promise<void> }> {
  if (web) {
    const site = await listen(pageFiles(resolve('dist-web')), [pagePort])
    endings.push(() => site.stop())
    return { address: `http://localhost:${site.port}/`, flush: async () => {} }
  }
  const network = { spacePort: port + 1, outside: 'reachable' } as const
  const shell = await startDevShell({ folder: join(data, 'shell'), ports: [pagePort], network })
  endings.push(() => shell.stop())
  return shell
}

function browserCommand(port: number, address: string, profile: string): [string, string[]] {
  const quiet = ['--no-first-run', '--no-default-browser-check', '--disable-background-networking', '--disable-sync']
  quiet.push('--disable-breakpad', '--test-type') // the last: no warning of our rules
  quiet.push('--disable-popup-blocking') // the desktop shell lets the program open windows by itself
  quiet.push('--allow-loopback-in-peer-connection') // calls between two windows here, also without a network
  const sandbox = process.getuid?.() === 0 ? ['--no-sandbox'] : [] // it does not start as root
  const window = [`--app=${address}`, `--user-data-dir=${profile}`, '--window-size=1280,800']
  const browser = findCommand(...browserNames)!
  return [browser, [...window, ...namesForBrowser(port + 1, { outside: 'reachable' }), ...quiet, ...sandbox]]
}

const quoted = (arg: string) => (/^[\w./:=,-]+$/.test(arg) ? arg : `'${arg}'`)

function openWindow(browser: string, args: string[], profile: string): void {
  const preferences = join(profile, 'Default', 'Preferences')
  if (!existsSync(preferences)) {
    mkdirSync(dirname(preferences), { recursive: true })
    // The browser's own questions would lie over the program and take the keyboard.
    const answers = { translate: { enabled: false }, profile: { default_content_setting_values: { notifications: 1 } } }
    writeFileSync(preferences, JSON.stringify(answers))
  }
  const [command, allArgs] = tiedToUs(browser, args)
  const window = spawn(command, allArgs, {
    stdio: 'ignore',
    detached: true,
    env: { ...process.env, LC_ALL: 'C.UTF-8' },
  })
  const closed = new Promise((done) => window.once('close', done))
  void closed.then(end)
  endings.push(() => {
    window.kill()
    return closed
  })
}

let ending = false

async function end(): Promise<void> {
  if (ending) return // one Ctrl+C reaches us twice, and the window that we close calls too
  ending = true
  for (const finish of endings.reverse()) await finish()
  process.exit(0)
}

/** However npm ends, with a signal to us or without a word. */
function endWithNpm(): void {
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => void end())
  const shell = process.ppid
  const npm = parentThrough(shell)
  setInterval(() => {
    if (process.ppid !== shell || parentThrough(shell) !== npm) void end()
  }, 500).unref()
}

/** npm runs us through a shell, which would live on without npm. Linux only: elsewhere there is no such file. */
function parentThrough(shell: number): string | undefined {
  const status = `/proc/${shell}/status`
  return existsSync(status) ? /^Name:\s*sh$[^]*^PPid:\s*(\d+)$/m.exec(readFileSync(status, 'utf8'))?.[1] : undefined
}

function giveUp(reason: string): never {
  console.error(reason)
  process.exit(1)
}
