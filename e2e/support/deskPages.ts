import { readFileSync } from 'node:fs'
import type { BrowserContext, Page } from '@playwright/test'
import type { LinkInput, PlatformBridge } from '../../src/core/platform/bridgeTypes'
import type { DeskState } from '../../src/link/desk/deskState'
import type { DeskStartRequest } from '../../src/link/desk/transport'
import type {} from './deskModules'
import { openModulePage } from './programModules'

declare global {
  interface Window {
    /** What is to be seen at the made-up desktop. */
    madeUpComputer: {
      pointer: { x: number; y: number }
      pressed: string[]
      text: string
      clicks: number
      wheel: number
      captures: number
    }
    madeUpScreens(shell: object): PlatformBridge
    /** What the program did to the desktop. */
    inputs: LinkInput[]
    armings: boolean[]
    saved: { fileName: string; dataBase64: string }[]
    signals?: BroadcastChannel
  }
}

/** The made-up desktop, without the shell around it. */
async function giveDesktop(page: Page): Promise<void> {
  const scripts = ['desktop.js', 'screens.js'].map((name) => readFileSync(`devshell/${name}`, 'utf8'))
  const shell = () => {
    let copied = ''
    Object.assign(window, { inputs: [], armings: [], saved: [] })
    const call = (member: string, [first]: unknown[]) => {
      if (member === 'linkInput') window.inputs.push(first as LinkInput)
      if (member === 'linkArm') window.armings.push(first as boolean)
      return Promise.resolve(null)
    }
    const screens = window.madeUpScreens({ call, on: () => () => () => {}, tell: () => {} })
    window.tremzorchat = {
      platform: 'win32',
      ...screens,
      saveFile(file) {
        window.saved.push(file)
        return Promise.resolve({ ok: true })
      },
      clipboardReadText: () => copied,
      clipboardWriteText(text: string) {
        copied = text
        return true
      },
    }
  }
  await page.addInitScript({ content: `${scripts.join('\n')};(${shell.toString()})()` })
}

/** A computer and somebody who looks at it, each in a page of its own. `start` begins a session, as often as wanted. */
export async function openDeskPages(context: BrowserContext, moduleServer: string) {
  const viewer = await openModulePage(context, moduleServer)
  const host = await openModulePage(context, moduleServer)
  await giveDesktop(host)
  await host.reload()
  for (const page of [viewer, host])
    for (const path of ['e2e/support/deskModules.ts', 'lookbook/LinkSession.tsx'])
      await page.addScriptTag({ type: 'module', url: `${moduleServer}${path}` })
  const start = async (options: Partial<DeskStartRequest> = {}): Promise<void> => {
    await startDesk(viewer, { peerKind: 'windows', caller: true })
    await startDesk(host, { peerKind: 'web', caller: false, ...options })
  }
  return { host, viewer, start }
}

/** The pages carry each other's signals, in their order. */
const startDesk = (page: Page, request: Partial<DeskStartRequest>) =>
  page.evaluate(async (wanted) => {
    const { applyDeskSignal, setDeskSignalSender, startDeskTransport } = window.desk
    const signals = (window.signals ??= new BroadcastChannel('signals'))
    signals.onmessage = ({ data }: MessageEvent<Parameters<typeof applyDeskSignal>[0]>) => void applyDeskSignal(data)
    setDeskSignalSender((action, body) => {
      signals.postMessage({ action, body, sid: 'session1' })
      return true
    })
    await startDeskTransport({ sid: 'session1', peerKind: 'web', caller: true, auto: false, ...wanted })
  }, request)

/** The state of a page's remote desktop. */
export const deskOf = (page: Page): Promise<DeskState> => page.evaluate(() => window.desk.getDeskState())

/** Draws the session's screen into a page: that of a window of its own, or the card of the Link page. */
export const showView = (page: Page, full: boolean): Promise<void> =>
  page.evaluate((wholeWindow) => window.showLinkSession(wholeWindow), full)
