import { xml, type Element } from '@xmpp/client-core'

/** An XML element as plain data; the namespace is the attribute "xmlns". */
export interface ElementTree {
  name: string
  attrs: Record<string, string>
  children: (string | ElementTree)[]
}

/** Elements in one tree; texts don't count. */
const CALL_TREE_MAX_NODES = 4000
/** The top element is at level 0. */
const CALL_TREE_MAX_DEPTH = 32

const XML_NAME = /^[A-Za-z_][\w.:-]*$/

/** Why an encrypted signal was refused. Others tell refusals apart by code and message. */
export class CallSignalSecurityError extends Error {
  override readonly name = 'CallSignalSecurityError'
  readonly contextCode?: string

  constructor(message: string, contextCode?: string) {
    super(message)
    if (contextCode) this.contextCode = contextCode
  }
}

const refuse = (message: string): never => {
  throw new CallSignalSecurityError(message)
}

export function callElementToTree(element: Element): ElementTree {
  let count = 0
  const convert = (node: Element, depth: number): ElementTree => {
    if (++count > CALL_TREE_MAX_NODES || depth > CALL_TREE_MAX_DEPTH) refuse('Call signal is too large')
    if (!XML_NAME.test(node.name)) refuse('Invalid call element')
    const attrs = Object.entries(node.attrs).map(([name, value]) =>
      XML_NAME.test(name) && typeof value === 'string' ? ([name, value] as const) : refuse('Invalid call attribute'),
    )
    const children = node.children.map((child: unknown) => {
      if (typeof child === 'string') return child
      const isElement = child && typeof child === 'object' && typeof (child as Element).name === 'string'
      return isElement ? convert(child as Element, depth + 1) : refuse('Invalid call child')
    })
    return { name: node.name, attrs: Object.fromEntries(attrs), children }
  }
  return convert(element, 0)
}

/** Passes only a tree that can become an element; outside data is never converted unchecked. */
export function assertElementTree(value: unknown): asserts value is ElementTree {
  let count = 0
  const check = (item: unknown, depth: number) => {
    if (++count > CALL_TREE_MAX_NODES || depth > CALL_TREE_MAX_DEPTH || !item || typeof item !== 'object')
      throw new CallSignalSecurityError('Invalid encrypted call tree')
    const { name, attrs, children } = item as Partial<Record<keyof ElementTree, unknown>>
    if (
      typeof name !== 'string' ||
      !XML_NAME.test(name) ||
      !attrs ||
      typeof attrs !== 'object' ||
      Array.isArray(attrs) ||
      !Array.isArray(children)
    )
      throw new CallSignalSecurityError('Invalid encrypted call element')
    if (!Object.entries(attrs).every(([key, text]) => XML_NAME.test(key) && typeof text === 'string'))
      refuse('Invalid encrypted call attribute')
    for (const child of children) if (typeof child !== 'string') check(child, depth + 1)
  }
  check(value, 0)
}

const build = ({ name, attrs, children }: ElementTree): Element =>
  xml(name, { ...attrs }, ...children.map((child) => (typeof child === 'string' ? child : build(child))))

export function treeToCallElement(tree: unknown): Element {
  assertElementTree(tree)
  return build(tree)
}
