import { childElements } from '@/core/elements'
import { bareJid, sameBareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { NS } from '@/core/namespaces'
import { isHiddenProtocolBody } from '@/core/protocol/hiddenBody'
import { type SignalMode, signalModeKind, signalModeNamespace } from '@/core/protocol/signalIds'
import { serverNow } from '@/core/serverTime'
import { useSession } from '@/core/session/sessionStore'
import { SIGNAL_PREVIEW_BODY, signalQueueFor } from '@/crypto/signalmode/signalQueue'
import type { SignalFrame } from '@/crypto/signalmode/signalShell'
import type { Element } from '@/xmpp/client/createXmppClient'
import { getXmpp } from '@/xmpp/client/sessionRuntime'
import type { ParseOptions, Reading } from '@/xmpp/receiving/parsedMessage'

const CIPHER = /^[A-Za-z0-9+/]+={0,2}$/
const CIPHER_LIMIT = 64_000

/** The one child with that name, in whatever namespace; none when there are more. */
function onlyChild(element: Element, name: string): Element | undefined {
  const found = childElements(element).filter((child) => child.name === name)
  return found.length === 1 ? found[0] : undefined
}

/** The part for the shell to decrypt, when the message has exactly the expected form. */
function readFrame(message: Element, mode: SignalMode, from: string, to: string): SignalFrame | undefined {
  const id = message.attrs.id ?? ''
  const xmlns = signalModeNamespace(mode)
  const encrypted = onlyChild(message, 'encrypted')
  const markers = message.getChildren('encryption', NS.EME)
  const origins = message.getChildren('origin-id', NS.SID)
  const hasForm =
    message.attrs.type === 'chat' &&
    encrypted?.getNS() === xmlns &&
    markers.length === 1 &&
    markers[0]!.attrs.namespace === xmlns &&
    onlyChild(message, 'body')?.text() === SIGNAL_PREVIEW_BODY &&
    origins.length <= 1 &&
    origins.every((origin) => origin.attrs.id === id)
  if (!hasForm || encrypted.attrs.sender !== '1') return undefined

  const device = onlyChild(encrypted, 'device')
  const { jid, id: deviceId, type = '' } = device?.attrs ?? {}
  const cipher = device?.text() ?? ''
  if (jid !== to || deviceId !== '1' || !['2', '3'].includes(type)) return undefined
  if (cipher.length > CIPHER_LIMIT || !CIPHER.test(cipher)) return undefined
  return { id, from, to, sender: 1, devices: [{ jid: to, id: 1, type: Number(type), cipher }] }
}

const NOT_OURS: Reading = { kind: 'consumed' }

/** Reads a message that the shell can decrypt. Any other leaves no trace in the chat. */
export async function parseSignalChatMessage(
  message: Element,
  { meBare, forceMine, at }: Pick<ParseOptions, 'meBare' | 'forceMine' | 'at'>,
): Promise<Reading> {
  const id = message.attrs.id ?? ''
  const mode = signalModeKind(id)
  const account = bareJid(meBare)
  const [from, to] = [bareJid(message.attrs.from), bareJid(message.attrs.to)]
  const mine = from === account
  const client = getXmpp()
  const isCurrent = () => getXmpp() === client && sameBareJid(useSession.getState().jid, account)
  if (!mode || (!mine && to !== account) || (forceMine !== undefined && forceMine !== mine) || !isCurrent())
    return NOT_OURS
  const queue = signalQueueFor(mode, account, mine ? to : from)
  const frame = queue && readFrame(message, mode, from, to)
  if (!frame) return NOT_OURS

  let body: string
  try {
    body = await queue.open(frame)
  } catch (error) {
    log.warn('msg', 'Signal text not opened', { id, error })
    return { kind: 'blocked' } // the two computers may be paired later
  }
  if (!isCurrent() || !body || isHiddenProtocolBody(body)) return NOT_OURS
  return {
    kind: 'text',
    msg: {
      id,
      originId: id,
      from,
      to,
      mine,
      body,
      ts: at ?? serverNow(),
      encrypted: true,
      authenticatedSender: from,
      mediaKind: 'text',
      cryptoProtocol: mode,
    },
    stanzaId: id,
    fullFrom: message.attrs.from ?? from,
    wantsReceipt: Boolean(message.getChild('request', NS.RECEIPTS)),
    wantsMarkable: false,
  }
}
