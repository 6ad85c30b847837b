import { browserNames, findCommand, headlessBrowser } from '../../tools/findCommand.js'

const browser = findCommand(...browserNames)
if (!browser) throw new Error('No Chromium found on PATH. "npm test" installs it, or says how.')

/** What users have. */
export const wholeBrowser = browser

/** The same engine with nothing around the page: half the work for the processor, where it is installed. */
export const pageBrowser = findCommand(headlessBrowser) ?? browser

export const launchOptions = () => ({
  executablePath: wholeBrowser,
  chromiumSandbox: process.getuid?.() !== 0, // Chromium's sandbox does not start as root
  env: { ...process.env, LC_ALL: 'C.UTF-8' }, // else downloads lose their Russian names
  args: [
    // A made-up camera, microphone and screen, granted unasked, and connections over loopback.
    '--use-fake-device-for-media-stream',
    '--use-fake-ui-for-media-stream',
    '--allow-loopback-in-peer-connection',
  ],
})
