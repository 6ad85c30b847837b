import { readFileSync } from 'node:fs'
import type { BrowserContext, Page } from '@playwright/test'
import type { LinkInput, PlatformBridge } from '../../src/core/platform/bridgeTypes'
import type { DeskState } from '../../src/link/desk/deskState'
import type { DeskStartRequest } from '../../src/link/desk/transport'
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
    linkEvents: string[]
    carrySignal(action: string, body: string): Promise<void>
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

/**
 * A computer and somebody who looks at it, each in a page of its own; the test carries their signals. `start` begins a
 * session, as often as wanted.
 */
export async function openDeskPages(context: BrowserContext, moduleServer: string) {
  const viewer = await openModulePage(context, moduleServer)
  const host = await openModulePage(context, moduleServer)
  await giveDesktop(host)
  await host.reload()
  for (const [from, to] of [
    [host, viewer],
    [viewer, host],
  ] as const) {
    let queue = Promise.resolve()
    await from.exposeFunction('carrySignal', (action: 'offer' | 'answer' | 'ice', body: string) => {
      queue = queue.then(() => applySignal(to, action, body))
      return queue
    })
  }

  async function start(
    hostOptions: Partial<DeskStartRequest> = {},
    viewerOptions: Partial<DeskStartRequest> = {},
  ): Promise<void> {
    await startDesk(viewer, { peerKind: 'windows', caller: true, ...viewerOptions })
    await startDesk(host, { peerKind: 'web', caller: false, ...hostOptions })
  }
  return { host, viewer, start }
}

const applySignal = (page: Page, action: 'offer' | 'answer' | 'ice', body: string) =>
  page.evaluate(
    async (packet) => {
      const { applyDeskSignal } = await import('/src/link/desk/signalling.ts')
      await applyDeskSignal({ ...packet, sid: 'session1' })
    },
    { action, body },
  )

const startDesk = (page: Page, request: Partial<DeskStartRequest>) =>
  page.evaluate(async (wanted) => {
    const { startDeskTransport, setDeskLinkHook } = await import('/src/link/desk/transport.ts')
    const { setDeskSignalSender } = await import('/src/link/desk/signalling.ts')
    window.linkEvents = []
    setDeskLinkHook((event) => void window.linkEvents.push(event))
    setDeskSignalSender((action, body) => {
      void window.carrySignal(action, body)
      return true
    })
    const trusted = wanted.trusted && { ...wanted.trusted, authorized: () => true }
    await startDeskTransport({ sid: 'session1', peerKind: 'web', caller: true, auto: false, ...wanted, trusted })
  }, request)

/** The state of a page's remote desktop. */
export const deskOf = (page: Page): Promise<DeskState> =>
  page.evaluate(async () => (await import('/src/link/desk/deskState.ts')).getDeskState())

/** Draws the session's screen into a page: that of a window of its own, or the card of the Link page. */
export const showView = (page: Page, full: boolean): Promise<void> =>
  page.evaluate(async (wholeWindow) => {
    const place = '/lookbook/LinkSession.tsx' // of another project, for the types
    const { showLinkSession } = (await import(place)) as { showLinkSession: (full: boolean) => void }
    showLinkSession(wholeWindow)
  }, full)
