import { build } from 'vite'

/** Every run tests the code as it stands: both builds take about a second. */
export default async function buildPages(): Promise<void> {
  await build({ mode: 'web', logLevel: 'error' })
  await build({ mode: 'production', logLevel: 'error' })
}
