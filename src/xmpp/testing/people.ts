import { onTestFinished } from 'vitest'
import { DEFAULT_XMPP_DOMAIN } from '@/core/deployment'
import { createXmppClient, type Element, xml, type XmppClient } from '@/xmpp/client/createXmppClient'

/** Someone with an account on the test's server. */
export interface Person {
  name: string
  password: string
  /** The bare address. */
  jid: string
}

const host = `127.0.0.1:${Number(import.meta.env.SPACE_PORT) + 1}`
export const serviceUrl = `ws://${host}/xmpp-websocket`

/**
 * Does what no client may: "people" makes accounts, "inject" delivers a stanza as if its sender had sent it,
 * "cut" drops someone's sockets without a word, "kick" ends someone's sessions, "circle"
 * says who belongs to a circle with its cabin, "xp" sets somebody's experience.
 */
export async function control(
  command: 'people' | 'inject' | 'cut' | 'kick' | 'circle' | 'xp',
  text: string,
): Promise<string> {
  const answer = await fetch(`http://${host}/control/${command}`, { method: 'POST', body: text })
  const said = await answer.text()
  if (!answer.ok) throw new Error(`The server refused "${command}": ${said}`)
  return said
}

let madeSoFar = 0

/** New accounts that are each other's contacts. Names get a number, so that tests never meet. */
export async function makePeople(...names: string[]): Promise<Person[]> {
  const run = Math.random().toString(36).slice(2, 6)
  const people = names.map((name) => {
    const unique = `${name}-${run}${++madeSoFar}`
    return { name: unique, password: 'secret', jid: `${unique}@${DEFAULT_XMPP_DOMAIN}` }
  })
  await control('people', people.map(({ name, password }) => `${name}:${password}`).join(' '))
  return people
}

/** Another client, beside the session under test. */
export interface Peer {
  client: XmppClient
  jid: string
  received: Element[]
  /** The first stanza, received already or still to come, that matches. */
  receives(test: (stanza: Element) => boolean): Promise<Element>
}

/** Signs in and becomes available; signs out when the test ends. */
export async function connectPeer(person: Person, resource = 'peer'): Promise<Peer> {
  const client = createXmppClient({
    service: serviceUrl,
    domain: DEFAULT_XMPP_DOMAIN,
    username: person.name,
    password: person.password,
    resource,
  })
  const received: Element[] = []
  const waiting = new Set<() => void>()
  client.on('error', () => {}) // without a listener the library throws
  client.on('stanza', (stanza) => {
    received.push(stanza)
    for (const look of waiting) look()
  })
  const jid = (await client.start()).toString()
  onTestFinished(() => client.stop().then(() => {}))
  await client.iqCaller.get(xml('query', { xmlns: 'jabber:iq:roster' })) // only who asks hears of subscriptions
  await client.send(xml('presence'))
  return {
    client,
    jid,
    received,
    receives: (test) =>
      new Promise((resolve) => {
        const look = () => {
          const found = received.find(test)
          if (!found) return
          waiting.delete(look)
          resolve(found)
        }
        waiting.add(look)
        look()
      }),
  }
}
