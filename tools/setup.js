// Installs what this project needs and this machine lacks. Silent and instant when nothing is missing.
// Runs on a bare Node, before any package is there.
import { spawnSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { browserNames, findCommand, headlessBrowser } from './findCommand.js'

const root = join(import.meta.dirname, '..')
const curveLibrary = join(root, '.build', 'curve25519.wasm.gz')

/** Ubuntu's browser comes with its sandbox; Debian's has it in a package of its own. */
const ubuntu = existsSync('/etc/os-release') && /^ID=ubuntu$/m.test(readFileSync('/etc/os-release', 'utf8'))
const browser = ubuntu ? 'chromium-browser' : 'chromium chromium-sandbox'

/**
 * Debian's names. "proof" is a file, or commands of which one must be on PATH.
 * @typedef {{ name: string, proof: string | string[], why: string }} SystemPackage
 */

/** @type {SystemPackage[]} */
const forRunning = [
  { name: 'prosody', proof: ['prosody'], why: 'the local XMPP service' },
  { name: 'lua-dbi-sqlite3', proof: '/usr/share/doc/lua-dbi-sqlite3/copyright', why: 'its archives' },
  { name: 'coturn', proof: ['turnserver'], why: 'its relay for calls' },
  { name: 'openssl', proof: ['openssl'], why: 'its certificate' },
  { name: browser, proof: browserNames, why: 'the program runs in it' },
  { name: 'fonts-noto-core', proof: '/usr/share/fonts/truetype/noto/NotoSans-Regular.ttf', why: 'Cyrillic letters' },
  { name: 'fonts-noto-color-emoji', proof: '/usr/share/fonts/truetype/noto/NotoColorEmoji.ttf', why: 'emoji' },
]
const forTesting = [
  { name: 'sqlite3', proof: ['sqlite3'], why: 'keeps an archive busy' },
  { name: 'profanity', proof: ['profanity'], why: 'a client by other people, to write with' },
  { name: 'nginx', proof: '/usr/sbin/nginx', why: 'stands before the server that deploy/ describes' }, // not on every PATH
  // Ubuntu and others have none: there the journeys take the whole browser, and longer.
  ...(ubuntu || !findCommand('apt-get')
    ? []
    : [{ name: headlessBrowser, proof: [headlessBrowser], why: 'the journeys run in it' }]),
]
const forCurveLibrary = [
  { name: 'clang-19', proof: ['clang-19'], why: 'compiles the curve library' },
  { name: 'lld-19', proof: ['wasm-ld-19'], why: 'links it' },
  { name: 'wasi-libc', proof: '/usr/lib/wasm32-wasi/libc.a', why: 'its C library' },
  { name: 'libclang-rt-19-dev-wasm32', proof: '/usr/lib/llvm-19/lib/clang/19/lib/wasi', why: 'its runtime' },
  { name: 'dpkg-dev', proof: ['dpkg-source'], why: 'unpacks its source' },
]

/** Makes everything ready, or says what to do by hand and ends the process. */
export function setUp({ tests = false } = {}) {
  checkNode()
  installSystemPackages([...forRunning, ...(tests ? forTesting : [])])
  installNpmPackages()
  makeCurveLibrary()
}

/** All that a build needs beside the npm packages. */
export function makeCurveLibrary() {
  if (existsSync(curveLibrary)) return
  installSystemPackages(forCurveLibrary)
  say('Building the curve library: the encryption runs on it')
  run('bash', [join(root, 'tools', 'buildCurveLibrary.sh'), curveLibrary], 'The curve library could not be built.')
}

function checkNode() {
  const [major = 0, minor = 0] = process.versions.node.split('.').map(Number)
  if (!(major === 20 && minor >= 19) && !(major === 22 && minor >= 12) && major < 23)
    stop(`Node ${process.versions.node} doesn't do: install 20.19 or later of 20, or 22.12 or later.`)
}

/** @param {SystemPackage[]} packages */
function installSystemPackages(packages) {
  const missing = packages.filter(({ proof }) => !(Array.isArray(proof) ? findCommand(...proof) : existsSync(proof)))
  if (missing.length === 0) return
  const names = missing.flatMap(({ name }) => name.split(' '))
  const byHand = `Install these packages (Debian's names), then try again: ${names.join(' ')}`
  if (!findCommand('apt-get')) stop(byHand)
  const asRoot = process.getuid?.() === 0 ? [] : ['sudo', ...(process.stdin.isTTY ? [] : ['-n'])]
  if (asRoot.length > 0 && !findCommand('sudo')) stop(byHand)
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
