// Node 20 has no WebSocket of its own, and that of the test's page never leaves the page.
import { WebSocket } from 'ws'

/** Like a browser's: what waits for one message runs before the next one comes. */
class PageWebSocket extends WebSocket {
  constructor(address: string, protocols?: string | string[]) {
    super(address, protocols, { allowSynchronousEvents: false })
  }
}

Object.assign(globalThis, { WebSocket: PageWebSocket })
