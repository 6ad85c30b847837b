import { createHash } from 'node:crypto'
import { readFileSync, writeFileSync } from 'node:fs'

/*
 * Fetches the assistant's Russian speech model once and notes what its files must be:
 *
 *     node tools/pinSpeechModel.js https://…/    the address below which the files lie, at a fixed revision
 */

const LIST = new URL('../src/assistant/voice/speechModel.json', import.meta.url)

/** @param {string} text */
function addressOf(text) {
  const address = new URL(text.endsWith('/') ? text : `${text}/`)
  if (address.protocol !== 'https:') throw new Error('The address must begin with https://')
  return address.href
}

/**
 * @param {string} url
 * @param {number} size
 */
async function digestOf(url, size) {
  const response = await fetch(url)
  if (!response.ok) throw new Error(`${url}: ${response.status}`)
  const bytes = new Uint8Array(await response.arrayBuffer())
  if (bytes.length !== size) throw new Error(`${url} has ${bytes.length} bytes, not ${size}: another revision?`)
  return createHash('sha256').update(bytes).digest('hex')
}

try {
  const [given] = process.argv.slice(2)
  if (!given) throw new Error('Which address? node tools/pinSpeechModel.js https://…/')
  const address = addressOf(given)
  /** @type {{ address: string, files: { name: string, path: string, size: number, sha256: string }[] }} */
  const { files } = JSON.parse(readFileSync(LIST, 'utf8'))
  const pinned = []
  for (const file of files) {
    console.log(`${file.path}, ${file.size} bytes…`)
    pinned.push({ ...file, sha256: await digestOf(address + file.path, file.size) })
  }
  writeFileSync(LIST, `${JSON.stringify({ address, files: pinned }, null, 2)}\n`)
  console.log('The model is pinned: the next build listens to Russian.')
} catch (error) {
  console.error(error instanceof Error ? error.message : error)
  process.exitCode = 1
}
