import { randomUUID } from 'node:crypto'
import { WebSocket } from 'ws'
import { domain, type Person, type Space } from '../../space/server.js'

/**
 * The other side of a conversation, or a hostile one: sends the XML it is given and shows what came, as text.
 * A frame holds one whole stanza, so a pattern is enough to find it.
 */
export interface RawClient {
  /** The full address that the server gave us. */
  address: string
  /** Everything received, oldest first. */
  received: string[]
  send(stanza: string): void
  /** The first stanza, received already or still to come, that matches. */
  receives(pattern: RegExp): Promise<string>
  /** Sends an IQ and answers with its result; an error reply rejects. */
  iq(type: 'get' | 'set', child: string, to?: string): Promise<string>
  close(): void
}

const patience = 10_000

/** Signs in and becomes available. */
export async function connectRaw(space: Space, person: Person, resource = 'raw'): Promise<RawClient> {
  const socket = new WebSocket(`ws://127.0.0.1:${space.port + 1}/xmpp-websocket`, 'xmpp')
  const received: string[] = []
  const waiting = new Set<() => void>()
  socket.on('message', (data: Buffer) => {
    received.push(data.toString('utf8'))
    for (const look of waiting) look()
  })
  await new Promise((resolve, reject) => socket.once('open', resolve).once('error', reject))

  const find = (wanted: (stanza: string) => boolean, description: string): Promise<string> =>
    new Promise((resolve, reject) => {
      let seen = 0
      const stop = () => {
        clearTimeout(timer)
        waiting.delete(look)
      }
      const look = () => {
        for (; seen < received.length; seen++) {
          const stanza = received[seen]!
          if (!wanted(stanza)) continue
          stop()
          return resolve(stanza)
        }
      }
      const timer = setTimeout(() => {
        stop()
        reject(new Error(`${person.name} never received ${description}. Last came:\n${received.slice(-5).join('\n')}`))
      }, patience)
      waiting.add(look)
      look()
    })

  const client: RawClient = {
    address: '',
    received,
    send: (stanza) => socket.send(stanza),
    receives: (pattern) => find((stanza) => pattern.test(stanza), String(pattern)),
    async iq(type, child, to) {
      const id = randomUUID()
      socket.send(`<iq xmlns="jabber:client" type="${type}" id="${id}"${to ? ` to="${to}"` : ''}>${child}</iq>`)
      const reply = await find((stanza) => /^<iq\s/.test(stanza) && stanza.includes(id), `the answer to ${child}`)
      if (/^<iq[^>]*type=['"]error/.test(reply)) throw new Error(`${person.name} was refused: ${reply}`)
      return reply
    },
    close: () => socket.close(),
  }

  const open = `<open xmlns="urn:ietf:params:xml:ns:xmpp-framing" to="${domain}" version="1.0"/>`
  const plain = Buffer.from(`\0${person.name}\0${person.password}`).toString('base64')
  client.send(open)
  await client.receives(/<mechanisms/)
  client.send(`<auth xmlns="urn:ietf:params:xml:ns:xmpp-sasl" mechanism="PLAIN">${plain}</auth>`)
  await client.receives(/<success/)
  client.send(open)
  await client.receives(/urn:ietf:params:xml:ns:xmpp-bind/)
  const bound = await client.iq(
    'set',
    `<bind xmlns="urn:ietf:params:xml:ns:xmpp-bind"><resource>${resource}</resource></bind>`,
  )
  client.address = /<jid>([^<]*)/.exec(bound)![1]!
  client.send('<presence xmlns="jabber:client"/>')
  await find((stanza) => stanza.startsWith('<presence') && stanza.includes(client.address), 'its own presence')
  return client
}
