// Looks for installed programs. Runs on a bare Node.
import { accessSync, constants } from 'node:fs'
import { delimiter, join } from 'node:path'

/** What we drive as the program's window and in journeys; Playwright downloads none. */
export const browserNames = ['chromium', 'chromium-browser', 'google-chrome']

/** Debian's name for Chromium without a window. */
export const headlessBrowser = 'chromium-headless-shell'

/**
 * The full path of the first of these commands that is on PATH.
 * @param {...string} names
 */
export function findCommand(...names) {
  for (const name of names)
    for (const folder of (process.env.PATH ?? '').split(delimiter)) {
      try {
        accessSync(join(folder, name), constants.X_OK)
        return join(folder, name)
      } catch {
        // not in this folder
      }
    }
  return undefined
}
