/*
 * Builds the pages, then prints the cabin's voice figures as a table.
 */
import buildPages from '../e2e/support/buildPages'
import { cabinVoice } from './cabinVoice'
import { tableOf } from './row'
export async function run() {
  console.debug = () => {}
  await buildPages()
  console.log(tableOf(await cabinVoice()))
}
