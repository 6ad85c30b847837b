/*
 * Checks that stopping the server also cuts a web socket that is still open, which closing alone
 * would wait for.
 */
import { expect, test } from 'vitest'
import { WebSocket, WebSocketServer } from 'ws'
import { listen } from './pageServer'

test('the server ends although a page is still connected', async () => {
  const site = await listen(() => {}, [0])
  const { port } = site.server.address() as { port: number }
  const sockets = new WebSocketServer({ server: site.server })
  const page = new WebSocket(`ws://127.0.0.1:${port}`)
  const gone = new Promise((resolve) => page.once('close', resolve))
  // Stopping earlier could miss the case, with no socket open yet.
  await new Promise((resolve) => sockets.once('connection', resolve))
  await site.stop()
  await gone
  expect(site.server.listening).toBe(false)
})
