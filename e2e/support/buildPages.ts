import { resolve } from 'node:path'
import react from '@vitejs/plugin-react'
import { build } from 'vite'
import { setUp } from '../../tools/setup.js'
import { toneModel } from './tones/toneModel'

/** The page of the household's rooms, which the program itself never opens. */
export const HOUSEHOLD_PAGE = resolve('.build/household')

const buildHousehold = () =>
  build({
    configFile: false,
    root: 'lookbook/household',
    base: './',
    logLevel: 'error',
    plugins: [react()],
    resolve: { tsconfigPaths: true },
    define: { __WEB_SHELL__: 'false' },
    build: { outDir: HOUSEHOLD_PAGE, emptyOutDir: true, chunkSizeWarningLimit: 4000 },
  })

/** Every run tests the code as it stands: both builds take about a second. */
export default async function buildPages(): Promise<void> {
  setUp({ tests: true })
  await build({ mode: 'web', logLevel: 'error', plugins: [toneModel()] })
  await build({ mode: 'production', logLevel: 'error', plugins: [toneModel()] })
  await buildHousehold()
}
