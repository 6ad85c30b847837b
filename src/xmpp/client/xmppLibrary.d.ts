// Own declarations for the parts of the XMPP library in use. The published types
// bring those of Node, Koa and Express into the browser program. No imports or exports may stand at
// the top of this file: they would turn the declarations into augmentations.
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
    readonly parser: object | null
    _onData(data: string): void
    _onElement(element: Element): void
    write(text: string): Promise<void>
    _jid(address: string): JID
    _ready(resumed: boolean): void
  }
}

declare module '@xmpp/websocket' {
  import type { Client } from '@xmpp/client-core'
  /** Adds the transport to the client. */
  export default function websocket(parts: { entity: Client }): void
}

declare module '@xmpp/middleware' {
  import type { Client, Element } from '@xmpp/client-core'
  export interface StanzaContext {
    entity: Client
    stanza: Element
    type: string
    id: string
  }
  export type StanzaHandler = (context: StanzaContext, next: () => Promise<unknown>) => unknown
  export interface Middleware {
    /** Incoming elements. */
    use(handler: StanzaHandler): StanzaHandler
    /** Outgoing elements. */
    filter(handler: StanzaHandler): StanzaHandler
  }
  export default function middleware(parts: { entity: Client }): Middleware
}

declare module '@xmpp/stream-features' {
  import type { Element } from '@xmpp/client-core'
  import type { Middleware, StanzaContext } from '@xmpp/middleware'
  export interface StreamFeatures {
    /** Negotiates one feature; handlers run in the order of their registration, each around the next. */
    use(
      name: string,
      xmlns: string,
      handler: (context: StanzaContext, next: () => Promise<unknown>, feature: Element) => unknown,
    ): unknown
  }
  export default function streamFeatures(parts: { middleware: Middleware }): StreamFeatures
}

declare module '@xmpp/iq/caller.js' {
  import type { Client, Element } from '@xmpp/client-core'
  import type { Middleware } from '@xmpp/middleware'
  /** Rejects with an error that carries `condition`, or with a time-out error (30 s by default). */
  export interface IqCaller {
    request(iq: Element, timeout?: number): Promise<Element>
    /** The child of the answer that is named like the one asked with. */
    get(child: Element, to?: string, timeout?: number): Promise<Element | undefined>
    set(child: Element, to?: string, timeout?: number): Promise<Element | undefined>
  }
  export default function iqCaller(parts: { entity: Client; middleware: Middleware }): IqCaller
}

declare module '@xmpp/iq/callee.js' {
  import type { Client, Element } from '@xmpp/client-core'
  import type { Middleware, StanzaContext } from '@xmpp/middleware'
  export interface IqContext extends StanzaContext {
    /** The one child of the request. */
    element: Element
  }
  /**
   * A returned element becomes the child of the result, a returned `error` an error reply, true an empty result,
   * nothing or false the error service-unavailable.
   */
  export type IqAnswer = Element | boolean | null | undefined
  export type IqHandler = (context: IqContext) => IqAnswer | Promise<IqAnswer>
  export interface IqCallee {
    get(xmlns: string, name: string, handler: IqHandler): void
    set(xmlns: string, name: string, handler: IqHandler): void
  }
  export default function iqCallee(parts: { entity: Client; middleware: Middleware }): IqCallee
}

declare module '@xmpp/stream-management' {
  import type { Client, Element } from '@xmpp/client-core'
  import type { Middleware } from '@xmpp/middleware'
  import type { StreamFeatures } from '@xmpp/stream-features'
  export interface StreamManagement {
    readonly enabled: boolean
    readonly id: string
    /** "ack": the server has that stanza; "fail": the connection ended before it said so. */
    on(event: 'ack' | 'fail', listener: (stanza: Element) => void): this
    removeListener(event: 'ack' | 'fail', listener: (stanza: Element) => void): this
  }
  export default function streamManagement(parts: {
    streamFeatures: StreamFeatures
    entity: Client
    middleware: Middleware
  }): StreamManagement
}
