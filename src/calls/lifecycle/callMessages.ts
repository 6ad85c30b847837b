import { makeId } from '@/core/ids'
import { bareJid, jidResource, sameBareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { NS } from '@/core/namespaces'
import { CallSignalSecurityError } from '@/core/protocol/elementTree'
import { useSession } from '@/core/session/sessionStore'
import { untilSession } from '@/core/session/untilSession'
import { taskQueue } from '@/core/taskQueue'
import type { CallMedia } from '@/calls/lifecycle/callSession'
import { sealControl } from '@/crypto/control/sealControl'
import { type Element, xml } from '@/xmpp/client/createXmppClient'
import { getLocalJid, getXmpp } from '@/xmpp/client/sessionRuntime'

export type CallStep = 'propose' | 'ringing' | 'proceed' | 'accept' | 'reject' | 'retract' | 'finish' | 'busy'

export const callStep = (name: CallStep, id: string, ...children: Element[]): Element =>
  xml(name, { xmlns: NS.JINGLE_MESSAGE, id }, ...children)

export const proposal = (id: string, media: readonly CallMedia[]): Element =>
  callStep('propose', id, ...media.map((kind) => xml('description', { xmlns: NS.JINGLE_RTP, media: kind })))

/** Turns down a call that was answered, as the microphone stayed shut. Earlier versions read it as any refusal. */
export const microphoneRefusal = (id: string): Element =>
  callStep('reject', id, xml('reason', { xmlns: NS.JINGLE }, xml('media-error')))

export const isMicrophoneRefusal = (step: Element): boolean =>
  step.name === 'reject' && step.getChild('reason', NS.JINGLE)?.getChild('media-error') !== undefined

/**
 * Encryption takes its time, and a hangup must not overtake the answer before it. Each person has an order of his own:
 * one whose server is silent holds up no call to another.
 */
const orders = new Map<string, ReturnType<typeof taskQueue>>()

function orderOf(person: string): ReturnType<typeof taskQueue> {
  const order = orders.get(person) ?? taskQueue()
  orders.set(person, order)
  return order
}

/**
 * Sends a step of a call, encrypted; `hints` stay readable for the server. Rejects when it didn't leave: it is never
 * sent unencrypted.
 */
export function sendCallMessage(to: string, step: Element, ...hints: Element[]): Promise<void> {
  const client = getXmpp()
  const local = getLocalJid()
  return orderOf(bareJid(to))(async () => {
    if (!client || !local || !to) throw new CallSignalSecurityError('Нет связи для защищённого звонка')
    const sealed = await sealControl('call', to, 'chat', step)
    if (getXmpp() !== client || getLocalJid() !== local)
      throw new CallSignalSecurityError('Account changed during call signaling')
    // By the call's own id a device that was away finds, in the archive, an invitation and what became of it.
    const tellsOutcome = !jidResource(to) && (step.name === 'accept' || step.name === 'reject')
    const isKept = tellsOutcome || hints.some(({ name }) => name === 'store')
    const attributes = { type: 'chat', to, id: (isKept && step.attrs.id) || makeId('m') }
    await client.send(xml('message', attributes, xml('body'), ...sealed, ...hints))
  })
}

const LINE_WAIT_MS = 30_000

/** False when the server connection is there already, stays away, or the account has changed. */
async function untilLineIsBack(): Promise<boolean> {
  const { jid, conn } = useSession.getState()
  if (conn === 'online') return false
  const isBack = await untilSession((session) => session.conn === 'online', LINE_WAIT_MS)
  return isBack && sameBareJid(useSession.getState().jid, jid)
}

/**
 * The same for steps whose failure changes nothing here. People hang up when the server connection is bad: without the
 * goodbye the other phone would ring on, or wait with an open microphone.
 */
export async function sendCallNotice(to: string, step: Element, ...hints: Element[]): Promise<void> {
  try {
    await sendCallMessage(to, step, ...hints).catch(async (error: unknown) => {
      if (!(await untilLineIsBack())) throw error
      await sendCallMessage(to, step, ...hints)
    })
  } catch (error) {
    log.warn('call', 'encrypted call lifecycle was not sent', error)
  }
}
