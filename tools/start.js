// Runs the program on this machine: sets up what is missing, then hands over to the TypeScript part.
import { join } from 'node:path'
import { setUp } from './setup.js'

setUp()
process.chdir(join(import.meta.dirname, '..'))
const { runnerImport } = await import('vite')
const { module } = await runnerImport('./tools/program.ts')
await module.startProgram({ web: process.argv.includes('--web'), fresh: process.argv.includes('--fresh') })
