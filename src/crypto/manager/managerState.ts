import { bareJid } from '@/core/jid'
import type { XmppClient } from '@/xmpp/client/createXmppClient'
import { getXmpp } from '@/xmpp/client/sessionRuntime'

/**
 * The one account that encryption serves. The two counters cancel what is under way: `repairEpoch` rises when the
 * connection is lost, `receiveEpoch` when the account is forgotten.
 */
export const omemo = {
  account: '',
  /** This device's id, once its keys are loaded. */
  deviceId: null as number | null,
  /** The keys are loaded and published. Stays true while the connection is down. */
  ready: false,
  /** Repairs may run: ready, and connected. */
  online: false,
  repairEpoch: 0,
  receiveEpoch: 0,
}

/** The login and the connection that an operation began under. */
export interface OperationCapture {
  readonly account: string
  readonly deviceId: number | null
  readonly xmpp: XmppClient | null
  isCurrent(): boolean
  /** Throws when one of them changed. Call it after every wait. */
  check(): void
}

export function captureOperation(): OperationCapture {
  const { account, deviceId, repairEpoch } = omemo
  const xmpp = getXmpp()
  const isCurrent = () => omemo.account === account && omemo.repairEpoch === repairEpoch && getXmpp() === xmpp
  return {
    account,
    deviceId,
    xmpp,
    isCurrent,
    check() {
      if (!isCurrent()) throw new Error('Encryption operation belongs to an earlier login or connection')
    },
  }
}

/** Decryption goes on when the connection is lost, but ends with the login. */
export class OmemoReceiveCancelled extends Error {
  override name = 'OmemoReceiveCancelled'
  constructor() {
    super('Encryption receive operation belongs to an earlier login')
  }
}

export interface ReceiveCapture {
  readonly account: string
  readonly deviceId: number
  check(): void
}

/** Only once this device has its id. */
export function captureReceiveOperation(deviceId: number): ReceiveCapture {
  const { account, receiveEpoch } = omemo
  return {
    account,
    deviceId,
    check() {
      if (omemo.account !== account || omemo.deviceId !== deviceId || omemo.receiveEpoch !== receiveEpoch)
        throw new OmemoReceiveCancelled()
    },
  }
}

/** Names one device of one person in the manager's bookkeeping. */
export const deviceKey = (jid: string, deviceId: number): string => `${bareJid(jid)}.${deviceId}`
