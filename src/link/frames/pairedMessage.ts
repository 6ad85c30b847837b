import type { Element } from '@/xmpp/client/createXmppClient'

export const PAIRED_LINK_NS = 'urn:tremzor:paired-link:1'
const PREFIX = 'paired-link-'
const ID_PATTERN = /^paired-link-[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/

export const newFrameId = (): string => PREFIX + crypto.randomUUID()
export const isFrameId = (id: string | undefined): id is string => ID_PATTERN.test(id ?? '')

/** Whether the message is an encrypted packet of Link, a damaged one too. */
export const isPairedLinkMessage = (message: Element): boolean =>
  isFrameId(message.attrs.id) || Boolean(message.getChild('paired-link', PAIRED_LINK_NS))
