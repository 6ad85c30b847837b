import { expect, test } from './support/journey'

test('the page loads, and reaches the service under its real name', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const page = await anna.opens()
  await expect(page).toHaveTitle('Tremzor')
  const opened = await page.evaluate(
    (url) =>
      new Promise((resolve) => {
        const socket = new WebSocket(url, 'xmpp')
        socket.onopen = () => resolve(true)
        socket.onerror = () => resolve(false)
      }),
    'wss://kavinta.test/xmpp-websocket',
  )
  expect(opened).toBe(true)

  const [here, there] = await Promise.all([anna.connects(), boris.connects()])
  here.send(`<message xmlns="jabber:client" type="chat" to="${boris.jid}"><body>Привет</body></message>`)
  await there.receives(/<body>Привет<\/body>/)
  expect(await there.iq('get', '<query xmlns="jabber:iq:roster"/>')).toContain(anna.jid)
})
