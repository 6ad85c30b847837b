import { afterAll, beforeAll, onTestFinished, vi } from 'vitest'
import { DEFAULT_XMPP_DOMAIN } from '@/core/deployment'
import { testBrowser } from '@/crypto/testing/browser'
import { readRequest } from '@/crypto/manager/pepNodes'
import { type Element, xml } from '@/xmpp/client/createXmppClient'
import { makePeople, type Person, serviceUrl } from '@/xmpp/testing/people'

/** For a test file that opens devices: gives it a browser's stores and leaves nothing behind for other files. */
export function prepareTestDevices(): void {
  beforeAll(() => void testBrowser())
  afterAll(() => {
    vi.unstubAllGlobals()
    vi.resetModules()
  })
}

/**
 * A person's program, signed in on the test's server. Each has its own copy of every module, so that several can write
 * to each other in one test.
 */
export async function openTestDevice(person: Person) {
  vi.resetModules()
  const { createXmppClient } = await import('@/xmpp/client/createXmppClient')
  const runtime = await import('@/xmpp/client/sessionRuntime')
  const { useSession } = await import('@/core/session/sessionStore')
  const manager = await import('@/crypto/manager/omemoManager')
  const gate = await import('@/crypto/backup/backupGate')
  const encryption = await import('@/crypto/manager/encryptMessage')
  const decryption = await import('@/crypto/manager/decryptMessage')
  const { canEncrypt } = await import('@/crypto/manager/readiness')
  const { killWorker } = await import('@/crypto/keys/workerClient')
  const { saveWaitingKeys } = await import('@/crypto/keys/keyChanges')
  const { openTogether } = await import('@/crypto/manager/openTogether')
  const listing = await import('@/crypto/manager/deviceListing')
  const { omemo } = await import('@/crypto/manager/managerState')
  const { completeOwnKeys } = await import('@/crypto/manager/ownDevices')
  const { sealControl } = await import('@/crypto/control/sealControl')
  const control = await import('@/crypto/control/openControl')
  const { wireEncryption } = await import('@/crypto/wiring')
  const { handleChatMessage } = await import('@/xmpp/receiving/handleMessage')
  const { applyOwnChange } = await import('@/xmpp/actions/transmitChange')
  const recovery = await import('@/crypto/recovery/messageRecovery')
  const { findAuthorization, storeAuthorization } = await import('@/crypto/recovery/authorizations')
  const { onAnnounced } = await import('@/core/appBus')
  const { saveRoomRecipients } = await import('@/crypto/trust/roomRecipients')

  const client = createXmppClient({
    service: serviceUrl,
    domain: DEFAULT_XMPP_DOMAIN,
    username: person.name,
    password: person.password,
    resource: 'test',
  })
  const messages: Element[] = []
  const presences: Element[] = []
  client.on('error', () => {})
  client.on('stanza', (stanza) => {
    if (stanza.is('presence')) presences.push(stanza)
    if (stanza.is('message') && !manager.handlePubsubEvent(stanza)) messages.push(stanza)
  })
  wireEncryption()
  const jid = (await client.start()).toString()
  onTestFinished(async () => {
    manager.pauseAutomaticRepair({ forget: true })
    await client.stop()
  })
  runtime.setXmpp(client)
  runtime.setLocalJid(jid)
  useSession.getState().setOnline(jid)
  await client.send(xml('presence'))

  type Sealing = Parameters<typeof encryption.encryptMessage>
  const seals = async (...sealing: Sealing) => {
    const answer = await encryption.encryptMessage(...sealing)
    if (!answer.ok) throw Object.assign(new Error(answer.message), answer)
    return answer.elements
  }

  return {
    ...manager,
    ...decryption,
    ...listing,
    ...control,
    ...recovery,
    findAuthorization,
    storeAuthorization,
    canEncrypt,
    completeOwnKeys,
    killWorker,
    openTogether,
    saveWaitingKeys,
    sealControl,
    handleChatMessage,
    applyOwnChange,
    encryptMessage: (...sealing: Sealing) => encryption.encryptMessage(...sealing),
    /** The elements for a stanza; rejects with the refusal. */
    seals,
    useSession,
    omemo,
    onAnnounced,
    setLocalJid: runtime.setLocalJid,
    saveRoomRecipients,
    client,
    jid,
    messages,
    presences,
    /** Loads the keys; a person without any gets new ones. */
    async start() {
      const stop = gate.onBackupGate(
        () => gate.getBackupGateAccount() && queueMicrotask(() => gate.resolveBackupGate('new')),
      )
      await manager.init(person.jid)
      stop()
    },
    async sends(to: string, text: string, options?: Sealing[2]) {
      const elements = await seals(to, text, options)
      const id = `test-${Math.random()}`
      await client.send(xml('message', { to, type: 'chat', id }, ...elements))
      return id
    },
    /** What a message says: a blank for a mere key exchange, null when it stays closed. */
    async reads(...[message, options]: Parameters<typeof decryption.decryptMessage>) {
      const opened = await decryption.decryptMessage(message, options)
      return opened.is === 'text' ? opened.text : opened.is === 'nothing' ? '' : null
    },
    /** The message with that id, once it came. */
    receives: (id: string) => vi.waitUntil(() => messages.find((message) => message.attrs.id === id), 10_000),
  }
}

export type TestDevice = Awaited<ReturnType<typeof openTestDevice>>

/** Two people who are each other's contacts, with their keys published. */
export async function twoTestDevices() {
  const [anna, boris] = await makePeople('anna', 'boris')
  const [here, there] = [await openTestDevice(anna!), await openTestDevice(boris!)]
  await Promise.all([here.start(), there.start()])
  return { anna: anna!.jid, boris: boris!.jid, here, there }
}

/** The ids of a published device list or of the keys in a bundle, as anybody reads them. */
export async function publishedIds(device: TestDevice, jid: string, node: string, name: string): Promise<string[]> {
  const reply = await device.client.iqCaller.request(readRequest(jid, node))
  return [...reply.toString().matchAll(new RegExp(`<${name} [^>]*[iI]d="(\\d+)"`, 'g'))].map((match) => match[1]!)
}
