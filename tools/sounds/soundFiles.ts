import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { Mp3Encoder } from '@breezystack/lamejs'
import type { Plugin } from 'vite'
import { SCORES } from './scores.ts'
import { render, SAMPLE_RATE, type Score } from './synth.ts'

const KILOBITS = 96

function mp3(score: Score): Uint8Array {
  const encoder = new Mp3Encoder(1, SAMPLE_RATE, KILOBITS)
  const parts = [encoder.encodeBuffer(render(score)), encoder.flush()]
  return Buffer.concat(parts.map((part) => new Uint8Array(part))) // the encoder's bytes are signed
}

/** Making all sounds takes longer than the rest of a build, so they are kept until the code here changes. */
function cacheFolder(): string {
  const here = import.meta.dirname
  const hash = createHash('sha256')
  for (const source of readdirSync(here).toSorted()) hash.update(readFileSync(join(here, source)))
  const folder = join(here, '../../node_modules/.cache/sounds', hash.digest('hex').slice(0, 16))
  mkdirSync(folder, { recursive: true })
  return folder
}

function soundFile(name: string): Uint8Array | undefined {
  const score = Object.entries(SCORES).find(([file]) => file === name)?.[1]
  if (!score) return undefined
  const cached = join(cacheFolder(), basename(name))
  if (existsSync(cached)) return readFileSync(cached)
  const sound = mp3(score)
  writeFileSync(`${cached}.new`, sound)
  renameSync(`${cached}.new`, cached)
  return sound
}

/** Makes the program's sounds: on request while developing, as files of the build otherwise. */
export const soundFiles = (): Plugin => ({
  name: 'sound-files',
  configureServer({ middlewares }) {
    middlewares.use((request, response, next) => {
      const sound = soundFile(request.url?.slice(1) ?? '')
      if (sound) response.setHeader('Content-Type', 'audio/mpeg').end(sound)
      else next()
    })
  },
  generateBundle() {
    for (const fileName of Object.keys(SCORES)) this.emitFile({ type: 'asset', fileName, source: soundFile(fileName)! })
  },
})
