// Starts and stops a private XMPP server: a stock Prosody with our configuration, in a folder of its own.
import { spawn, spawnSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { existsSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { tiedToUs } from '../tools/childProcess.js'

export const domain = 'kavinta.test'

/**
 * @typedef {{ name: string, password: string }} Person
 * @typedef {object} Space
 * @property {number} port the first of five ports: +0 TCP, +1 http and ws, +2 https and wss, +3 components, +4 TURN
 * @property {string[]} browserArguments lead Chromium to this server under its real names, and nowhere else
 * @property {(people: Person[]) => Promise<unknown>} addPeople makes accounts that are each other's contacts
 * @property {(command: 'inject' | 'cut' | 'kick', text: string) => Promise<string>} control what no client may do,
 *   see modules/mod_test_control.lua
 * @property {() => Promise<void>} stop
 */

/**
 * Resolves when the server takes connections. Give each server a free block of ports.
 * @param {{ folder: string, port: number, people?: Person[], forTests?: boolean }} options
 * @returns {Promise<Space>}
 */
export async function startSpace({ folder, port, people = [], forTests = false }) {
  for (const name of ['data', 'certs', 'installed']) mkdirSync(join(folder, name), { recursive: true })
  makeCertificate(join(folder, 'certs', domain))
  const code = import.meta.dirname
  const [command, args] = tiedToUs('prosody', ['-F', '--config', join(code, 'prosody.cfg.lua')])
  const server = spawn(command, args, {
    stdio: ['ignore', 'pipe', 'pipe'],
    env: {
      ...process.env,
      SPACE_HOME: folder,
      SPACE_CODE: code,
      SPACE_DOMAIN: domain,
      SPACE_PORT: String(port),
      SPACE_PEOPLE: listPeople(people),
      SPACE_TESTED: forTests ? '1' : '0',
      SPACE_TURN_SECRET: randomBytes(16).toString('hex'),
    },
  })
  const ended = new Promise((resolve) => server.once('close', resolve))
  await untilReady(server)

  /** @param {string} name @param {string} body */
  const control = async (name, body) => {
    const answer = await fetch(`http://127.0.0.1:${port + 1}/control/${name}`, { method: 'POST', body })
    const text = await answer.text()
    if (!answer.ok) throw new Error(`The local service refused "${name}": ${text}`)
    return text
  }
  return {
    port,
    browserArguments: browserArguments(port),
    addPeople: (list) => control('people', listPeople(list)),
    control,
    stop: async () => {
      server.kill()
      await ended
    },
  }
}

/** @param {Person[]} people */
const listPeople = (people) => people.map(({ name, password }) => `${name}:${password}`).join(' ')

/** @param {number} port */
function browserArguments(port) {
  const secure = `127.0.0.1:${port + 2}`
  const rules = [
    `MAP ${domain} ${secure}`,
    `MAP *.${domain} ${secure}`,
    'MAP * ~NOTFOUND',
    'EXCLUDE localhost',
    'EXCLUDE 127.0.0.1',
  ]
  return ['--ignore-certificate-errors', `--host-resolver-rules=${rules.join(', ')}`]
}

/** @param {string} path without the ending */
function makeCertificate(path) {
  if (existsSync(`${path}.crt`)) return
  const names = `subjectAltName=DNS:${domain},DNS:*.${domain}`
  const made = spawnSync(
    'openssl',
    ['req', '-x509', '-newkey', 'ec', '-pkeyopt', 'ec_paramgen_curve:prime256v1', '-nodes', '-days', '3650']
      .concat(['-subj', `/CN=${domain}`, '-addext', names])
      .concat(['-keyout', `${path}.key`, '-out', `${path}.crt`]),
    { encoding: 'utf8' },
  )
  if (made.status !== 0) throw new Error(`openssl made no certificate: ${made.error?.message ?? made.stderr}`)
}

/** @param {import('node:child_process').ChildProcessByStdio<null, import('node:stream').Readable, import('node:stream').Readable>} server */
function untilReady(server) {
  /** @type {string[]} */
  const said = []
  server.stderr.on('data', (text) => said.push(String(text)))
  return new Promise((resolve, reject) => {
    server.once('error', (error) => reject(new Error(`Prosody did not start: ${error.message}`)))
    server.once('close', (code) => reject(new Error(`Prosody ended with code ${code}\n${said.join('')}`)))
    createInterface(server.stdout).on('line', (line) => {
      if (line === 'ready') resolve(undefined)
      else said.push(`${line}\n`)
    })
  })
}
