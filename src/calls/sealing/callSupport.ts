import { childElements } from '@/core/elements'
import { makeId } from '@/core/ids'
import { NS } from '@/core/namespaces'
import { CallSignalSecurityError } from '@/core/protocol/elementTree'
import { CABIN_VOICE_KEYS_NS, CALL_ENCRYPTED_NS } from '@/calls/sealing/callEnvelope'
import { callSession, type CallSupport } from '@/calls/sealing/callMemory'
import { deviceRoute } from '@/calls/sealing/callParties'
import { withTimeout } from '@/core/withTimeout'
import { xml } from '@/xmpp/client/createXmppClient'
import { getXmpp } from '@/xmpp/client/sessionRuntime'

const DISCOVERY_TIMEOUT_MS = 10_000

async function askSupport(device: string): Promise<CallSupport | false> {
  const client = getXmpp()
  if (!client) return false
  const query = xml('query', { xmlns: NS.DISCO_INFO })
  const reply = await client.iqCaller.request(xml('iq', { type: 'get', to: device, id: makeId('scap') }, query))
  const features = new Set(childElements(reply.getChild('query', NS.DISCO_INFO)).map(({ attrs }) => attrs.var))
  if (!features.has(CALL_ENCRYPTED_NS)) return false
  return features.has(CABIN_VOICE_KEYS_NS) ? 'cabin-keys' : true
}

/**
 * The device behind an address, once it said that it understands encrypted calls. Asking early saves the time later:
 * whoever asks meanwhile waits for the same answer.
 */
export async function requireSupport(address: string): Promise<string> {
  const { local, memory } = callSession()
  const { supported, discovery } = memory
  const refuse = (cause?: unknown): never => {
    const refusal = new CallSignalSecurityError('Для защищённого звонка обновите приложение на обоих устройствах')
    throw Object.assign(refusal, { cause })
  }
  const device = deviceRoute(local, address) ?? refuse()
  if (supported.has(device)) return device
  const asked = discovery.get(device) ?? withTimeout(askSupport(device), DISCOVERY_TIMEOUT_MS, 'no answer')
  discovery.set(device, asked)
  try {
    const support = await asked.catch(refuse)
    const now = callSession()
    if (!support || now.memory !== memory || deviceRoute(now.local, address) !== device) return refuse()
    supported.set(device, support)
    return device
  } finally {
    if (discovery.get(device) === asked) discovery.delete(device)
  }
}
