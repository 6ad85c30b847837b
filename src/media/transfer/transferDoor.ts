import { log } from '@/core/log/logger'
import { showMissingPart } from '@/core/notify/showFailure'
import { loadPart } from '@/core/partMissing'
import { P2P_FILE_NS } from '@/media/transfer/transferLimits'
import type * as transferSession from '@/media/transfer/transferSession'
import { captureSession } from '@/xmpp/client/captureSession'
import type { Element } from '@/xmpp/client/createXmppClient'

/* Few people send files directly: the engine comes with the first of them. */

type Engine = typeof transferSession

let engine: Engine | undefined
let work: Promise<unknown> = Promise.resolve()

export async function loadTransfers(): Promise<Engine> {
  engine ??= await loadPart(import('@/media/transfer/transferSession'))
  return engine
}

/** What the user does with a transfer that he sees. */
export const withTransfers = (act: (transfers: Engine) => unknown): void =>
  void loadTransfers()
    .then(act)
    .catch((error: unknown) => {
      showMissingPart(error)
      log.warn('media', 'direct transfers did not load', error)
    })

export function takeP2pFileMessage(message: Element): boolean {
  if (!message.getChild('p2p-file', P2P_FILE_NS)) return false
  const { sameAccount } = captureSession()
  work = work
    .then(loadTransfers)
    .then((transfers) => sameAccount() && transfers.handleP2pFileMessage(message))
    .catch((error: unknown) => log.warn('media', 'a direct transfer got lost', error))
  return true
}

export const abortAllTransfers = (): void => engine?.abortAllTransfers()
