import type { Element } from '@xmpp/client-core'

/** The text of an element, or of a plain record with a `text` field; empty when there is none. */
export function elText(element: unknown): string {
  if (!element || typeof element !== 'object') return ''
  const { text } = element as { text?: unknown }
  if (typeof text === 'function') return ((element as Element).text() as string | null) ?? ''
  return typeof text === 'string' ? text : ''
}

/** The child elements of a node, without its texts. */
export function childElements(node: Element | null | undefined): Element[] {
  const children: unknown = node?.children
  if (!Array.isArray(children)) return []
  return children.filter(
    (child): child is Element =>
      child !== null && typeof child === 'object' && typeof (child as Element).name === 'string',
  )
}
