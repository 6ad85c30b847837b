import { build } from 'vite'
import { setUp } from '../../tools/setup.js'
import { toneModel } from './tones/toneModel'

/** Every run tests the code as it stands: both builds take about a second. */
export default async function buildPages(): Promise<void> {
  setUp({ tests: true })
  await build({ mode: 'web', logLevel: 'error', plugins: [toneModel()] })
  await build({ mode: 'production', logLevel: 'error', plugins: [toneModel()] })
}
