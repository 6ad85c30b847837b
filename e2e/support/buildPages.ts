import { build } from 'vite'
import { setUp } from '../../tools/setup.js'

/** Every run tests the code as it stands: both builds take about a second. */
export default async function buildPages(): Promise<void> {
  setUp({ tests: true })
  await build({ mode: 'web', logLevel: 'error' })
  await build({ mode: 'production', logLevel: 'error' })
}
