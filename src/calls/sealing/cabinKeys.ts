import { fromBase64 } from '@/core/bytes'
import { childElements, elText } from '@/core/elements'
import { makeId } from '@/core/ids'
import { bareJid, isCabinRoom, jidResource, sameBareJid } from '@/core/jid'
import { useSession } from '@/core/session/sessionStore'
import { CABIN_VOICE_KEYS_NS } from '@/calls/sealing/callEnvelope'
import { isCallJid } from '@/calls/sealing/callParties'
import { isDeviceInCabin, ownAddressIn, roomOf } from '@/crypto/control/controlParties'
import { type CabinDevice, cabinCallPublicBundle } from '@/crypto/manager/cabinCall'
import { isConfirmedRoomRecipient } from '@/crypto/trust/roomRecipients'
import type { PeerBundle } from '@/crypto/worker/protocol'
import { type Element, xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { getLocalJid, getXmpp } from '@/xmpp/client/sessionRuntime'

/*
 * People in a cabin may know no devices of each other. So a call signal asks the other device itself for its keys,
 * and both check that the room names them as who they say they are.
 */

const REQUEST_TIMEOUT_MS = 5000
const ANSWER_KEPT_MS = 30_000
const MAX_ANSWERS = 64
const MAX_ID = 2 ** 31 - 1
const UUID = /^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/i

type DeviceKeys = Pick<CabinDevice, 'deviceId' | 'bundle'>

/** Whether two devices, by full JID, stand at these two places of one cabin that we are in. */
function isCabinKeyRoute(local: unknown, device: unknown, ownPlace: unknown, place: unknown): boolean {
  if (![local, device, ownPlace, place].every((jid) => isCallJid(jid) && jidResource(jid) !== '')) return false
  const [us, them, here, there] = [local, device, ownPlace, place] as [string, string, string, string]
  const room = roomOf(here)
  return (
    useSession.getState().conn === 'online' &&
    !sameBareJid(us, them) &&
    sameBareJid(here, there) &&
    isCabinRoom(here) &&
    room?.mucJoined === true &&
    ownAddressIn(room) === here &&
    isDeviceInCabin(there, them) &&
    isConfirmedRoomRecipient(bareJid(us), bareJid(here), bareJid(them))
  )
}

/** This device's public keys for somebody in the same cabin; null for everybody else. */
export async function answerCabinKeysRequest(iq: Element): Promise<Element | null> {
  const local = getLocalJid()
  const client = getXmpp()
  const keys = iq.getChild('keys', CABIN_VOICE_KEYS_NS)
  const { from, to, nonce } = keys?.attrs ?? {}
  const isCurrent = () =>
    getLocalJid() === local && getXmpp() === client && isCabinKeyRoute(local, iq.attrs.from, to, from)
  const isRequest =
    local &&
    client &&
    keys &&
    UUID.test(nonce ?? '') &&
    iq.attrs.to === local &&
    childElements(iq).length === 1 &&
    childElements(keys).length === 0
  if (!isRequest || !isCurrent()) return null

  const bundle = await cabinCallPublicBundle(local)
  if (!bundle || !isCurrent()) return null
  const { deviceId, signedPreKeyId, identityKeyB64, signedPreKeyPubB64, signedPreKeySigB64, preKeys } = bundle
  const preKey = preKeys[Math.floor(Math.random() * preKeys.length)]
  return xml(
    'keys',
    {
      xmlns: CABIN_VOICE_KEYS_NS,
      from: to,
      to: from,
      nonce,
      device: String(deviceId),
      signed: String(signedPreKeyId),
      ...(preKey && { prekey: String(preKey.id) }),
    },
    xml('identity', {}, identityKeyB64),
    xml('signed', {}, signedPreKeyPubB64),
    xml('signature', {}, signedPreKeySigB64),
    preKey && xml('prekey', {}, preKey.pubB64),
  )
}

function readId(text: string | undefined): number | undefined {
  const id = /^\d{1,10}$/.test(text ?? '') ? Number(text) : 0
  return id >= 1 && id <= MAX_ID ? id : undefined
}

function readKey(keys: Element, name: string, lengths: readonly number[]): string | undefined {
  const text = elText(keys.getChild(name))
  if (text.length > 88 || !/^[A-Za-z\d+/]+={0,2}$/.test(text)) return undefined
  try {
    return lengths.includes(fromBase64(text).length) ? text : undefined
  } catch {
    return undefined
  }
}

const PUBLIC_KEY = [32, 33]

function parseCabinKeysBundle(keys: Element): DeviceKeys | null {
  const deviceId = readId(keys.attrs.device)
  const signedId = readId(keys.attrs.signed)
  const identityKey = readKey(keys, 'identity', PUBLIC_KEY)
  const publicKey = readKey(keys, 'signed', PUBLIC_KEY)
  const signature = readKey(keys, 'signature', [64])
  if (!deviceId || !signedId || !identityKey || !publicKey || !signature) return null
  const bundle: PeerBundle = {
    identityKey,
    registrationId: deviceId & 16383 || 1, // isn't sent; only its form matters
    signedPreKey: { keyId: signedId, publicKey, signature },
  }
  if (keys.attrs.prekey === undefined && !keys.getChild('prekey')) return { deviceId, bundle }
  const keyId = readId(keys.attrs.prekey)
  const preKey = readKey(keys, 'prekey', PUBLIC_KEY)
  return keyId && preKey ? { deviceId, bundle: { ...bundle, preKey: { keyId, publicKey: preKey } } } : null
}

interface Route {
  local: string
  ownPlace: string
  place: string
  device: string
}

async function askForKeys(client: XmppClient, route: Route, isCurrent: () => boolean): Promise<DeviceKeys> {
  const { ownPlace, place, device } = route
  const nonce = crypto.randomUUID()
  const id = makeId('cvk')
  const question = xml('keys', { xmlns: CABIN_VOICE_KEYS_NS, from: ownPlace, to: place, nonce })
  const reply = await client.iqCaller.request(xml('iq', { type: 'get', to: device, id }, question), REQUEST_TIMEOUT_MS)
  const keys = reply.getChild('keys', CABIN_VOICE_KEYS_NS)
  const isAnswer =
    keys &&
    reply.attrs.type === 'result' &&
    reply.attrs.from === device &&
    reply.attrs.id === id &&
    childElements(reply).length === 1 &&
    keys.attrs.from === place &&
    keys.attrs.to === ownPlace &&
    keys.attrs.nonce === nonce &&
    isCurrent()
  const answer = isAnswer ? parseCabinKeysBundle(keys) : null
  if (!answer) throw new Error('Участник не подтвердил ключ устройства OMEMO')
  return answer
}

/** Answers of one connection: a burst of signals asks only once. */
const answers = new WeakMap<XmppClient, Map<string, { expires: number; result: Promise<DeviceKeys> }>>()

function keysOf(client: XmppClient, route: Route, isCurrent: () => boolean): Promise<DeviceKeys> {
  const known = answers.get(client) ?? new Map<string, { expires: number; result: Promise<DeviceKeys> }>()
  answers.set(client, known)
  const key = JSON.stringify([route.local, route.ownPlace, route.device, route.place])
  const kept = known.get(key)
  if (kept && kept.expires > Date.now()) return kept.result
  known.delete(key)
  if (known.size >= MAX_ANSWERS) known.delete(known.keys().next().value!)
  const result = askForKeys(client, route, isCurrent).catch((error: unknown) => {
    if (known.get(key)?.result === result) known.delete(key)
    throw error
  })
  known.set(key, { expires: Date.now() + ANSWER_KEPT_MS, result })
  return result
}

/**
 * The device at a place in our cabin, with its keys; null when that place or the trust in it is gone. Rejects when the
 * device doesn't confirm its keys.
 */
export async function cabinDeviceAt(ownPlace: string, place: string, device: string): Promise<CabinDevice | null> {
  const local = getLocalJid()
  const client = getXmpp()
  const isCurrent = () =>
    getLocalJid() === local && getXmpp() === client && isCabinKeyRoute(local, device, ownPlace, place)
  if (!local || !client || !isCurrent()) return null
  const keys = await keysOf(client, { local, ownPlace, place, device }, isCurrent)
  return isCurrent() ? { jid: device, ...keys, isCurrent } : null
}
