// Own declarations for the parts of the XMPP library in use. The published types
// bring those of Node, Koa and Express into the browser program.
declare module '@xmpp/client-core' {
  export class Element {
    name: string
    attrs: Record<string, string | undefined>
    parent: Element | null
    children: (Element | string)[]
    constructor(name: string, attrs?: Record<string, unknown>)
    is(name: string, xmlns?: string): boolean
    getNS(): string | undefined
    getChild(name: string, xmlns?: string): Element | undefined
    getChildren(name: string, xmlns?: string): Element[]
    getChildElements(): Element[]
    getChildText(name: string, xmlns?: string): string | null
    text(): string
    append(...nodes: (Element | string)[]): this
    remove(node: Element | string): this
    toString(): string
  }
  export type Node = Element | string | number | false | null | undefined
  /** Changes the attributes object that it is given: pass a fresh literal. */
  export function xml(name: string, attrs?: Record<string, unknown> | null, ...children: (Node | Node[])[]): Element

  export class JID {
    local: string
    domain: string
    resource: string
    bare(): JID
    equals(other: JID): boolean
    toString(): string
  }
  export function jid(address: string): JID
  export function jid(local: string, domain: string, resource?: string): JID

  export type Status =
    | 'offline'
    | 'connecting'
    | 'connect'
    | 'opening'
    | 'open'
    | 'online'
    | 'closing'
    | 'close'
    | 'disconnecting'
    | 'disconnect'

  export interface ClientEvents {
    status: [status: Status, ...rest: unknown[]]
    open: [element: Element]
    online: [address: JID]
    offline: [element?: Element]
    disconnect: [info: { clean: boolean; reason?: unknown }]
    error: [error: Error & { condition?: string }]
    stanza: [stanza: Element]
    nonza: [element: Element]
    element: [element: Element]
    send: [element: Element]
  }

  export interface ClientOptions {
    service: string
    domain?: string
    lang?: string
    timeout?: number
  }

  export class Client {
    constructor(options: ClientOptions)
    readonly status: Status
    readonly jid: JID | null
    readonly socket: { end(): void; secure?: boolean } | null
    timeout: number
    on<K extends keyof ClientEvents>(event: K, listener: (...args: ClientEvents[K]) => void): this
    once<K extends keyof ClientEvents>(event: K, listener: (...args: ClientEvents[K]) => void): this
    removeListener<K extends keyof ClientEvents>(event: K, listener: (...args: ClientEvents[K]) => void): this
    start(): Promise<JID>
    stop(): Promise<Element | undefined>
    disconnect(): Promise<unknown>
    restart(): Promise<unknown>
    send(element: Element): Promise<void>
    sendMany(elements: Element[]): Promise<void>
    isSecure(): boolean
    /** Library internals that a feature of the stream needs. */
    _jid(address: string): JID
    _ready(resumed: boolean): void
  }
}
