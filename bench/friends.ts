/*
 * Plays the contacts of the measured program without a browser for each: a raw XMPP connection
 * carries the stanzas, and test devices do the OMEMO cryptography. makeFriend comes first and
 * publishes the keys; startSession then reads the contact's bundle and gives the DeviceRef that
 * write, react and readAnswer need. The session itself lives inside the friend's first device, so
 * these calls must use the same Friend. agedKeys stands apart: it takes a snapshot of keys, fills
 * it with sessions and cached message keys, and returns the grown one.
 */
import { toBase64 } from '@/core/bytes'
import { CONTROL_NS, type ControlEnvelope } from '@/core/protocol/controlPayload'
import { payloadCacheAddress, sealOmemoPayload } from '@/crypto/payload/omemoPayload'
import type { DeviceRef, OmemoSnapshot } from '@/crypto/worker/protocol'
import { testDevice, type TestDevice } from '@/crypto/testing/workerDevice'
import { connectRaw, type RawClient } from '../e2e/support/rawClient'
import { domain, type Person, type Space } from '../space/server'

/**
 * Serves both as the XML namespace and as the prefix of the PubSub node names.
 */
const OMEMO = 'eu.siacs.conversations.axolotl'
const PUBSUB = 'http://jabber.org/protocol/pubsub'

/** Somebody whose programs run outside the browser, many of them at once. */
export interface Friend {
  address: string
  raw: RawClient
  /**
   * The first device does all the writing and reading here, so there must be at least one. Further
   * ones only stand in the published list with their bundles.
   */
  devices: TestDevice[]
}

/**
 * The content goes into the stanza as it is, so it must already be well-formed XML.
 */
const publish = (raw: RawClient, node: string, content: string) =>
  raw.iq('set', `<pubsub xmlns="${PUBSUB}"><publish node="${OMEMO}.${node}"><item>${content}</item></publish></pubsub>`)

/** Signs in and publishes the keys of that many devices. */
export async function makeFriend(space: Space, person: Person, deviceCount: number): Promise<Friend> {
  const address = `${person.name}@${domain}`
  const raw = await connectRaw(space, person)
  const devices = await Promise.all(Array.from({ length: deviceCount }, () => testDevice(address)))
  for (const device of devices) {
    const keys = await device.ask({ op: 'getPublicBundle' })
    const preKeys = keys.preKeys.map(({ id, pubB64 }) => `<preKeyPublic preKeyId="${id}">${pubB64}</preKeyPublic>`)
    await publish(
      raw,
      `bundles:${device.deviceId}`,
      `<bundle xmlns="${OMEMO}"><signedPreKeyPublic signedPreKeyId="${keys.signedPreKeyId}">${keys.signedPreKeyPubB64}</signedPreKeyPublic><signedPreKeySignature>${keys.signedPreKeySigB64}</signedPreKeySignature><identityKey>${keys.identityKeyB64}</identityKey><prekeys>${preKeys.join('')}</prekeys></bundle>`,
    )
  }
  const list = devices.map(({ deviceId }) => `<device id="${deviceId}"/>`).join('')
  // The list goes out after the bundles, so whoever finds a device on it can already fetch that
  // device's keys.
  await publish(raw, 'devicelist', `<list xmlns="${OMEMO}">${list}</list>`)
  return { address, raw, devices }
}

/** Starts a session with the only device of a contact, on the one-time key at this place of its bundle. */
export async function startSession({ raw, devices }: Friend, jid: string, place: number): Promise<DeviceRef> {
  const read = (node: string) =>
    raw.iq('get', `<pubsub xmlns="${PUBSUB}"><items node="${OMEMO}.${node}"/></pubsub>`, jid)
  // Takes the first device on the list, and accepts either kind of quote, since XML allows both. A
  // contact that has published no device makes this throw.
  const deviceId = Number(/<device [^>]*id=['"](\d+)/.exec(await read('devicelist'))![1])
  const xml = await read(`bundles:${deviceId}`)
  const signed = /signedPreKeyId=['"](\d+)['"][^>]*>([^<]+)/.exec(xml)!
  // The place counts from 0 in the order of the bundle: 2 takes the third key. Such a key is meant
  // for one session only, so friends who write to the same contact need different places. A place
  // past the end throws below, where the key's id is read.
  const preKey = [...xml.matchAll(/<preKeyPublic [^>]*preKeyId=['"](\d+)['"][^>]*>([^<]+)/g)][place]!
  const bundle = {
    identityKey: /<identityKey[^>]*>([^<]+)/.exec(xml)![1]!,
    signedPreKey: {
      keyId: Number(signed[1]),
      publicKey: signed[2]!,
      signature: /<signedPreKeySignature[^>]*>([^<]+)/.exec(xml)![1]!,
    },
    preKey: { keyId: Number(preKey[1]), publicKey: preKey[2]! },
  }
  await devices[0]!.ask({ op: 'processPreKey', jid, deviceId, bundle, refresh: true })
  return { jid, deviceId }
}

/** Answers the message's id. `beside`: what stands there unencrypted. */
export async function write({ raw, devices }: Friend, to: DeviceRef, text: string, beside = ''): Promise<string> {
  const device = devices[0]!
  // The text is encrypted once with a key of its own; only that key and its tag then go through
  // the session with the contact's device.
  const { keyAndTag, iv, payload } = await sealOmemoPayload(text)
  const key = await device.ask({ op: 'encryptKey', ...to, keyB64: toBase64(keyAndTag) })
  // A session that hasn't been answered yet marks its keys with prekey, which tells the receiver
  // to build the session from the message itself.
  const header = `<header sid="${device.deviceId}"><key rid="${to.deviceId}"${key.prekey ? ' prekey="true"' : ''}>${key.body}</key><iv>${toBase64(iv)}</iv></header>`
  const id = crypto.randomUUID()
  // `beside` is put in unescaped, so it must be XML. Nothing here waits for delivery: the id is
  // returned as soon as the stanza is handed over.
  raw.send(
    `<message xmlns="jabber:client" type="chat" to="${to.jid}" id="${id}"><encrypted xmlns="${OMEMO}">${header}<payload>${toBase64(payload)}</payload></encrypted>${beside}<store xmlns="urn:xmpp:hints"/></message>`,
  )
  return id
}

/** All that he reacts with from now on. */
export async function react(friend: Friend, to: DeviceRef, id: string, emojis: readonly string[]): Promise<void> {
  const { address } = friend
  const at = Date.now()
  // The whole reaction travels as JSON in the encrypted text, and the control element beside it
  // shows only the kind. `id` names the message reacted to, while write gives the stanza another
  // one. The emojis replace the earlier set, so an empty list takes all of them back.
  const envelope: ControlEnvelope = {
    v: 1,
    kind: 'reactions',
    type: 'chat',
    issuedAt: at,
    nonce: crypto.randomUUID(),
    sender: address,
    senderRoute: address,
    recipient: to.jid,
    to: to.jid,
    child: {
      name: 'reactions',
      attrs: { xmlns: 'urn:xmpp:reactions:0', id, at: String(at) },
      children: emojis.map((emoji) => ({ name: 'reaction', attrs: {}, children: [emoji] })),
    },
  }
  await write(friend, to, JSON.stringify(envelope), `<control xmlns="${CONTROL_NS}" kind="reactions"/>`)
}

/** Reads the first text that comes: from then on the session is an ordinary one. */
export async function readAnswer({ raw, devices }: Friend, from: DeviceRef): Promise<void> {
  const device = devices[0]!
  // Matches only a key for this device that is followed by a payload, so a message which carries
  // keys but no text is passed over. The same pattern first waits for the stanza and then cuts the
  // key out of it.
  const key = new RegExp(`<key [^>]*rid=['"]${device.deviceId}['"][^>]*>([^<]+).*<payload`)
  const bodyB64 = key.exec(await raw.receives(key))![1]!
  // The contact answers a session it has already built from our first message, so its key comes as
  // an ordinary one, not as a prekey message.
  await device.ask({ op: 'decryptKey', ...from, bodyB64, prekey: false })
}

/** The keys of somebody who has used the program for a year: 8,000 read messages, 100 sessions. */
export async function agedKeys(snapshot: OmemoSnapshot): Promise<OmemoSnapshot> {
  const own = await testDevice(`own@${domain}`, snapshot)
  for (let n = 0; n < 100; n++) {
    const other = await testDevice(`old${n}@${domain}`)
    await own.greet(other, 0)
    // Until the session keeps as many old chains as it may.
    for (let turn = 0; turn < 11; turn++) {
      // The direction has to change each time: a reply starts a new chain, while a second message
      // the same way would only lengthen the current one. With 11 turns for each of 100 contacts,
      // that makes 2,200 messages, strictly one after another.
      await other.read(own, await own.write(other, 'there'))
      await own.read(other, await other.write(own, 'back'))
    }
  }
  for (let n = 0; n < 8000; n++) {
    // A fresh random key gives each entry an address of its own, so the cache really grows by
    // 8,000 entries instead of overwriting one.
    const keyB64 = toBase64(crypto.getRandomValues(new Uint8Array(32)))
    const context = { sender: own.jid, senderDevice: own.deviceId, destination: own.jid, group: false }
    await own.ask({ op: 'putCachedPayloadKey', hash: await payloadCacheAddress(context, keyB64, keyB64), keyB64 })
  }
  return own.ask({ op: 'dumpSnapshot' })
}
