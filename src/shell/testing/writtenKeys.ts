/** Whom an encrypted message lets read. */
export interface Written {
  id: string
  to: string
  isGroup: boolean
  /** What a control message is about. */
  kind: string | undefined
  /** By device id. In groups each key names its owner. */
  keys: ReadonlyMap<number, string | undefined>
}

const attribute = (of: string, name: string) => new RegExp(`\\s${name}="([^"]*)"`).exec(of)?.[1]

/** None for a stanza that says nothing to anybody, like a mere key exchange. */
export function readWritten(stanza: string): Written | undefined {
  const message = /^<message\b[^>]*>/.exec(stanza)?.[0]
  if (!message || !stanza.includes('<payload')) return undefined
  const keys = [...stanza.matchAll(/<key\b[^>]*>/g)].map(([key]) => key)
  return {
    id: attribute(message, 'id') ?? '',
    to: attribute(message, 'to') ?? '',
    isGroup: attribute(message, 'type') === 'groupchat',
    kind: /<control\b[^>]*\skind="([^"]+)"/.exec(stanza)?.[1],
    keys: new Map(keys.map((key) => [Number(attribute(key, 'rid')), attribute(key, 'jid')])),
  }
}
