// Installs what this project needs and this machine lacks. Silent and instant when nothing is missing.
// Runs on a bare Node, before any package is there.
import { spawnSync } from 'node:child_process'
import { accessSync, constants, existsSync, readFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'

const root = join(import.meta.dirname, '..')
const curveLibrary = join(root, '.build', 'curve25519.wasm')

/** Debian's names. "proof" is a command on PATH or a file. */
const forRunning = [
  { name: 'prosody', proof: 'prosody', why: 'the local XMPP service' },
  { name: 'openssl', proof: 'openssl', why: 'its certificate' },
  { name: 'chromium', proof: 'chromium', why: 'the program runs in it' },
  { name: 'fonts-noto-core', proof: '/usr/share/fonts/truetype/noto/NotoSans-Regular.ttf', why: 'Cyrillic letters' },
  { name: 'fonts-noto-color-emoji', proof: '/usr/share/fonts/truetype/noto/NotoColorEmoji.ttf', why: 'emoji' },
]
const forTesting = [{ name: 'profanity', proof: 'profanity', why: 'a client by other people, to write with' }]
const forCurveLibrary = [
  { name: 'clang-19', proof: 'clang-19', why: 'compiles the curve library' },
  { name: 'lld-19', proof: 'wasm-ld-19', why: 'links it' },
  { name: 'wasi-libc', proof: '/usr/lib/wasm32-wasi/libc.a', why: 'its C library' },
  { name: 'libclang-rt-19-dev-wasm32', proof: '/usr/lib/llvm-19/lib/clang/19/lib/wasi', why: 'its runtime' },
  { name: 'dpkg-dev', proof: 'dpkg-source', why: 'unpacks its source' },
]

/** Makes everything ready, or says what to do by hand and ends the process. */
export function setUp({ tests = false } = {}) {
  checkNode()
  installSystemPackages([
    ...forRunning,
    ...(tests ? forTesting : []),
    ...(existsSync(curveLibrary) ? [] : forCurveLibrary),
  ])
  installNpmPackages()
  if (!existsSync(curveLibrary)) {
    say('Building the curve library: the encryption runs on it')
    run('bash', [join(root, 'tools', 'buildCurveLibrary.sh'), curveLibrary], 'The curve library could not be built.')
  }
}

function checkNode() {
  const [major = 0, minor = 0] = process.versions.node.split('.').map(Number)
  if (major < 20 || (major === 20 && minor < 19))
    stop(`Node ${process.versions.node} is too old: install 20.19 or later.`)
}

/** @param {{ name: string, proof: string, why: string }[]} packages */
function installSystemPackages(packages) {
  const missing = packages.filter(({ proof }) => !(proof.startsWith('/') ? existsSync(proof) : onPath(proof)))
  if (missing.length === 0) return
  const names = missing.map(({ name }) => name)
  const byHand = `Install these packages (Debian's names), then try again: ${names.join(' ')}`
  if (!onPath('apt-get')) stop(byHand)
  const asRoot = process.getuid?.() === 0 ? [] : ['sudo', ...(process.stdin.isTTY ? [] : ['-n'])]
  if (asRoot.length > 0 && !onPath('sudo')) stop(byHand)
  say(`Installing system packages: ${missing.map(({ name, why }) => `${name} (${why})`).join(', ')}`)
  const [command = '', ...args] = [...asRoot, 'bash', join(root, 'tools', 'installDebianPackages.sh'), ...names]
  run(command, args, byHand)
}

function installNpmPackages() {
  if (npmPackagesMatch()) return
  say('Installing npm packages: they are missing or not the locked ones')
  run('npm', ['ci', '--no-audit', '--no-fund'], 'npm could not install the packages.')
}

/** Compares the lock file with the list that npm keeps of what it installed. */
function npmPackagesMatch() {
  const installed = join(root, 'node_modules', '.package-lock.json')
  if (!existsSync(installed)) return false
  const wanted = packagesOf(join(root, 'package-lock.json'))
  const present = packagesOf(installed)
  return Object.entries(wanted).every(
    ([path, { version, optional }]) => path === '' || optional || present[path]?.version === version,
  )
}

/**
 * @param {string} lockFile
 * @returns {Record<string, { version?: string, optional?: boolean }>}
 */
const packagesOf = (lockFile) => JSON.parse(readFileSync(lockFile, 'utf8')).packages

/** @param {string} command */
function onPath(command) {
  return (process.env.PATH ?? '').split(delimiter).some((folder) => {
    try {
      accessSync(join(folder, command), constants.X_OK)
      return true
    } catch {
      return false
    }
  })
}

/**
 * Runs a command quietly; shows what it said only when it failed.
 * @param {string} command
 * @param {string[]} args
 * @param {string} advice
 */
function run(command, args, advice) {
  const result = spawnSync(command, args, { cwd: root, encoding: 'utf8', stdio: ['inherit', 'pipe', 'pipe'] })
  if (result.status !== 0) stop(`${result.stdout ?? ''}${result.stderr ?? result.error?.message}\n${advice}`)
}

/** @param {string} text */
function say(text) {
  console.log(text)
}

/**
 * @param {string} reason
 * @returns {never}
 */
function stop(reason) {
  console.error(reason)
  process.exit(1)
}
