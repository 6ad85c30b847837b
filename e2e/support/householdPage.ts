import { resolve } from 'node:path'
import react from '@vitejs/plugin-react'
import { build } from 'vite'
import { listen, type Listening, pageFiles } from '../../devshell/pageServer'
import { portBlocks } from '../../space/portBlocks'

/** The household's rooms, which the program never opens: the lookbook's page of them, built and served. */
export async function startHouseholdPage(): Promise<Listening> {
  const outDir = resolve('.build/household')
  await build({
    configFile: false,
    root: 'lookbook/household',
    base: './',
    logLevel: 'error',
    plugins: [react()],
    resolve: { tsconfigPaths: true },
    define: { __WEB_SHELL__: 'false' },
    build: { outDir, emptyOutDir: true, chunkSizeWarningLimit: 4000 },
  })
  return listen(pageFiles(outDir), portBlocks())
}
