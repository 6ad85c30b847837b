// Runs in a page: what tests and measurements of the remote desktop ask of the program.
import { currentDeskLink } from '@/link/desk/deskLink'
import { getDeskState } from '@/link/desk/deskState'
import { sendLinkFile } from '@/link/desk/sendFile'
import { applyDeskSignal, setDeskSignalSender } from '@/link/desk/signalling'
import { startDeskTransport, stopDeskTransport } from '@/link/desk/transport'
import { fitVideoRect } from '@/link/view/geometry'

const desk = {
  applyDeskSignal,
  currentDeskLink,
  fitVideoRect,
  getDeskState,
  sendLinkFile,
  setDeskSignalSender,
  startDeskTransport,
  stopDeskTransport,
}

declare global {
  interface Window {
    desk: typeof desk
    /** Draws the session's screen: that of a window of its own, or the card of the Link page. */
    showLinkSession(full: boolean): void
  }
}

Object.assign(window, { desk })
