import { type Client, type Element, xml } from '@xmpp/client-core'
import type { StreamFeatures } from '@xmpp/stream-features'

const NS_SASL = 'urn:ietf:params:xml:ns:xmpp-sasl'

interface SaslCredentials {
  username: string | null
  password: string | null
}

/** What a mechanism gets: the login and the names of the service. */
export interface SaslLogin extends SaslCredentials {
  server: string
  host: string
  realm: string
  serviceName: string
  serviceType: 'xmpp'
}

export interface SaslMechanism {
  /** Whether it sends its response before any challenge. */
  clientFirst: boolean
  challenge(text: string): unknown
  response(login: SaslLogin): string | Promise<string>
  /** Checks what the server sent along with its success; throws when the server is an impostor. */
  finish?(text: string): unknown
}

/** The order of registration is the order of preference. */
interface SaslRegistry {
  use(mechanism: { name: string; create: () => SaslMechanism }): void
}

type Authenticate = (credentials: Partial<SaslCredentials>, mechanism: string) => Promise<void>
/** A function decides itself how to authenticate. */
export type Credentials = Partial<SaslCredentials> | ((authenticate: Authenticate, mechanism: string) => Promise<void>)

/** The server refused the login. */
export class SASLError extends Error {
  override name = 'SASLError'
  readonly condition: string

  constructor(failure: Element) {
    const condition = failure.getChildElements()[0]?.name ?? 'unknown'
    super(failure.getChildText('text') || condition)
    this.condition = condition
  }
}

const encode = (text: string) => btoa(String.fromCharCode(...new TextEncoder().encode(text)))
const decode = (base64: string) => new TextDecoder().decode(Uint8Array.from(atob(base64), (c) => c.charCodeAt(0)))
const listed = (names: string[]) => names.join(', ') || 'none'

/** Signs in when the server offers it, before everything else that a stream negotiates. */
export function negotiateSasl(streamFeatures: StreamFeatures, domain: string, credentials: Credentials): SaslRegistry {
  const registry: { name: string; create: () => SaslMechanism }[] = []

  function choose(client: Client, offered: string[]): string {
    const decidesItself = typeof credentials === 'function'
    const hasLogin = !decidesItself && Boolean(credentials.username || credentials.password)
    // ANONYMOUS would "accept" any password, and PLAIN would reveal it on an unencrypted connection.
    const usable = registry.filter(({ name }) => offered.includes(name) && (name !== 'ANONYMOUS' || !hasLogin))
    const chosen = client.isSecure() ? usable[0] : (usable.find(({ name }) => name !== 'PLAIN') ?? usable[0])
    if (chosen) return hasLogin || decidesItself ? chosen.name : 'ANONYMOUS'
    const known = registry.map(({ name }) => name)
    throw new Error(`No compatible mechanism (server: ${listed(offered)}; client: ${listed(known)})`)
  }

  function authenticateWith(client: Client): Authenticate {
    return async (given, name) => {
      const mechanism = registry.find((entry) => entry.name === name)?.create()
      if (!mechanism) {
        const known = registry.map((entry) => entry.name).join(', ')
        throw new Error(`No compatible mechanism (wanted ${name}, registered: ${known})`)
      }
      const login: SaslLogin = {
        username: null,
        password: null,
        server: domain,
        host: domain,
        realm: domain,
        serviceName: domain,
        serviceType: 'xmpp',
        ...given,
      }
      await runMechanism(client, name, mechanism, login)
    }
  }

  streamFeatures.use('mechanisms', NS_SASL, async ({ entity }, _next, feature) => {
    const name = choose(
      entity,
      feature.getChildElements().map((mechanism) => mechanism.text()),
    )
    const authenticate = authenticateWith(entity)
    await (typeof credentials === 'function' ? credentials(authenticate, name) : authenticate(credentials, name))
    await entity.restart()
  })
  return { use: (mechanism) => void registry.push(mechanism) }
}

function runMechanism(client: Client, name: string, mechanism: SaslMechanism, login: SaslLogin): Promise<void> {
  return new Promise((resolve, reject) => {
    const settle = (finish: () => void) => {
      client.removeListener('nonza', onElement)
      finish()
    }
    async function respond(element: 'auth' | 'response') {
      const text = await mechanism.response(login)
      await client.send(xml(element, { xmlns: NS_SASL, mechanism: name }, encode(typeof text === 'string' ? text : '')))
    }
    async function take(element: Element) {
      if (element.name === 'challenge') {
        await mechanism.challenge(decode(element.text()))
        await respond('response')
      } else if (element.name === 'failure') {
        throw new SASLError(element)
      } else if (element.name === 'success') {
        await mechanism.finish?.(decode(element.text()))
        settle(resolve)
      }
    }
    const fail = (error: unknown) => settle(() => reject(error as Error))
    function onElement(element: Element) {
      if (element.getNS() === NS_SASL) take(element).catch(fail)
    }
    client.on('nonza', onElement)
    if (mechanism.clientFirst) respond('auth').catch(fail)
  })
}
