import { toBase64 } from '@/core/bytes'
import { sealOmemoPayload } from '@/crypto/payload/omemoPayload'
import type { PeerBundle } from '@/crypto/worker/protocol'
import { testDevice, type TestDevice } from '@/crypto/worker/testDevice'
import { connectRaw, type RawClient } from '../e2e/support/rawClient'
import { domain, type Person, type Space } from '../space/server'

const OMEMO = 'eu.siacs.conversations.axolotl'
const PUBSUB = 'http://jabber.org/protocol/pubsub'

/** Somebody whose programs run outside the browser, many of them at once. */
export interface Friend {
  address: string
  raw: RawClient
  devices: TestDevice[]
}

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
  await publish(raw, 'devicelist', `<list xmlns="${OMEMO}">${list}</list>`)
  return { address, raw, devices }
}

/** What the only device of an account published. The friend must be its contact. */
async function readBundle({ raw }: Friend, address: string): Promise<{ deviceId: number; bundle: PeerBundle }> {
  const read = (node: string) =>
    raw.iq('get', `<pubsub xmlns="${PUBSUB}"><items node="${OMEMO}.${node}"/></pubsub>`, address)
  const deviceId = Number(/<device [^>]*id=['"](\d+)/.exec(await read('devicelist'))![1])
  const xml = await read(`bundles:${deviceId}`)
  const part = (pattern: RegExp) => pattern.exec(xml)!
  const signed = part(/signedPreKeyId=['"](\d+)['"][^>]*>([^<]+)/)
  const preKey = part(/<preKeyPublic [^>]*preKeyId=['"](\d+)['"][^>]*>([^<]+)/)
  return {
    deviceId,
    bundle: {
      identityKey: part(/<identityKey[^>]*>([^<]+)/)[1]!,
      signedPreKey: {
        keyId: Number(signed[1]),
        publicKey: signed[2]!,
        signature: part(/<signedPreKeySignature[^>]*>([^<]+)/)[1]!,
      },
      preKey: { keyId: Number(preKey[1]), publicKey: preKey[2]! },
    },
  }
}

/** Writes that many encrypted texts to an account with one device. */
export async function writeTo(friend: Friend, address: string, texts: number): Promise<void> {
  const [device] = friend.devices
  const { deviceId, bundle } = await readBundle(friend, address)
  await device!.ask({ op: 'processPreKey', jid: address, deviceId, bundle, refresh: true })
  for (let n = 0; n < texts; n++) {
    const { keyAndTag, iv, payload } = await sealOmemoPayload(`Новость номер ${n}. ${'И ещё немного. '.repeat(n % 4)}`)
    const key = await device!.ask({ op: 'encryptKey', jid: address, deviceId, keyB64: toBase64(keyAndTag) })
    const header = `<header sid="${device!.deviceId}"><key rid="${deviceId}"${key.prekey ? ' prekey="true"' : ''}>${key.body}</key><iv>${toBase64(iv)}</iv></header>`
    friend.raw.send(
      `<message xmlns="jabber:client" type="chat" to="${address}" id="w${friend.address}${n}"><encrypted xmlns="${OMEMO}">${header}<payload>${toBase64(payload)}</payload></encrypted><store xmlns="urn:xmpp:hints"/></message>`,
    )
  }
  await friend.raw.iq('get', '<query xmlns="jabber:iq:roster"/>') // the server has them all
}

/** The keys of somebody who has used the program for a year: 8,000 read messages, 100 sessions. */
export async function agedKeys(snapshot: Record<string, unknown>): Promise<Record<string, unknown>> {
  const [one, other] = [await testDevice(`a@${domain}`), await testDevice(`b@${domain}`)]
  await one.greet(other, 0)
  await other.read(one, await one.write(other, 'hello'))
  const record = Object.entries(await other.ask({ op: 'dumpSnapshot' })).find(([key]) => key.startsWith('session:'))![1]
  const sessions = Array.from({ length: 100 }, (_, n) => [`session:old${n}@${domain}.${n + 1}`, record] as const)
  const random = () => crypto.getRandomValues(new Uint8Array(32))
  const cache = Array.from({ length: 8000 }, () => [`v2:${Buffer.from(random()).toString('hex')}`, toBase64(random())])
  return {
    ...snapshot,
    ...Object.fromEntries(sessions),
    keycache: Object.fromEntries(cache) as Record<string, string>,
    keycacheOrder: cache.map(([address]) => address),
  }
}
