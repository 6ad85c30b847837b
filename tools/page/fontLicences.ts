import { readFileSync } from 'node:fs'
import type { Plugin } from 'vite'

const FONTS = 'src/look/theme/fonts.css'

/** Whoever passes a typeface on must pass on its licence: one file for each that the style sheet names. */
export const fontLicences = (): Plugin => ({
  name: 'font-licences',
  generateBundle() {
    const packages = new Set(readFileSync(FONTS, 'utf8').match(/(?<=url\(')@[\w-]+\/[\w-]+/g))
    for (const name of packages) {
      const source = readFileSync(`node_modules/${name}/LICENSE`)
      this.emitFile({ type: 'asset', fileName: `licences/font-${name.split('/')[1]}.txt`, source })
    }
  },
})
