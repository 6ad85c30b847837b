import { readFileSync } from 'node:fs'
import type { Plugin } from 'vite'

const FONTS = 'src/look/theme/fonts.css'

/**
 * Whoever passes the program on must pass on its licence and those of its parts: here the ones that the bundler doesn't
 * find, as those of each typeface that the style sheet names.
 */
export const licences = (): Plugin => ({
  name: 'licences',
  generateBundle() {
    const packages = new Set(readFileSync(FONTS, 'utf8').match(/(?<=url\(')@[\w-]+\/[\w-]+/g))
    const fonts = [...packages].map((name) => [`font-${name.split('/')[1]}`, `node_modules/${name}/LICENSE`] as const)
    const own = [
      ['GPL-3.0', 'LICENSE'],
      ['curve-library', 'tools/page/curveLibraryNotice.txt'],
      ['speech-engine', 'node_modules/@sherpaw/asr/LICENSE'], // the bundler lists none of a worker's
    ] as const
    for (const [name, file] of [...own, ...fonts])
      this.emitFile({ type: 'asset', fileName: `licences/${name}.txt`, source: readFileSync(file) })
  },
})
