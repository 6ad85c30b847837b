import { createHash } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Plugin } from 'vite'

const NAMES = ['encoder.onnx', 'decoder.onnx', 'joiner.onnx', 'tokens.txt', 'bpe.vocab']
const FOLDER = 'tones'

const bytesOf = (name: string) => readFileSync(join(import.meta.dirname, name))

/** In place of the program's own list: files that lie beside the page, seen from the worker in its folder of scripts. */
const manifest = () => ({
  address: `../${FOLDER}/`,
  files: NAMES.map((name) => {
    const bytes = bytesOf(name)
    return { name, path: name, size: bytes.length, sha256: createHash('sha256').update(bytes).digest('hex') }
  }),
})

const list = (): Plugin => ({
  name: 'tone-model-list',
  enforce: 'pre',
  load: (id) => (id.endsWith('/voice/speechModel.json') ? JSON.stringify(manifest()) : undefined),
})

/** Builds for tests understand tones in place of Russian. */
export const toneModel = (): Plugin[] => [
  list(),
  {
    name: 'tone-model',
    config: () => ({ worker: { plugins: () => [list()] } }),
    generateBundle() {
      for (const name of NAMES) this.emitFile({ type: 'asset', fileName: `${FOLDER}/${name}`, source: bytesOf(name) })
    },
  },
]
