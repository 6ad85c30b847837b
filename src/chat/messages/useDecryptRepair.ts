import { useEffect, useEffectEvent, useMemo, useState } from 'react'
import { isAskedFor } from '@/chat/messages/closedRows'
import type { RepairView } from '@/chat/messages/rowContract'
import { userErrorText } from '@/core/errorText'
import { log } from '@/core/log/logger'
import type { ChatMessage } from '@/core/session/chatMessage'
import { useSession } from '@/core/session/sessionStore'
import type { RepairPhase } from '@/crypto/manager/autoRepair'
import { getRepairPhase, maybeAutoRepair, onOmemoRepairChange } from '@/crypto/manager/omemoManager'
import { isReady } from '@/crypto/manager/readiness'
import { recovery } from '@/xmpp/ports'
import { isKnownPerson } from '@/xmpp/roster/knownPeople'

const CHECK_MS = 60_000
const MAX_REQUESTS = 256

const needsRequest = (message: ChatMessage) => recovery.stateOf(message) !== 'waiting'

/** Asks the sender's devices for the messages again, one after the other. */
async function requestCopies(peer: string, broken: readonly ChatMessage[], isCurrent: () => boolean): Promise<void> {
  // An answer that doesn't come is asked for again after a while, once all others are.
  const waiting = broken.filter((message) => !needsRequest(message))
  for (const { id } of [...broken.filter(needsRequest), ...waiting].slice(0, MAX_REQUESTS)) {
    if (!isCurrent()) return
    await recovery.request(peer, id)
  }
}

/**
 * Repairs the encryption with a person whose messages don't open, then asks for these messages again. Rooms have
 * nobody to repair it with.
 */
export function useDecryptRepair(account: string, peer: string, isRoom: boolean, messages: readonly ChatMessage[]) {
  const broken = useMemo(() => (isRoom ? [] : messages.filter(isAskedFor)), [isRoom, messages])
  // A stranger who sends nonsense must not learn that somebody looks at it.
  const known = useSession(() => isKnownPerson(peer))
  const ids = broken.map(({ id }) => id).join('\n')
  const [phase, setPhase] = useState<RepairPhase>('idle')
  const [requests, setRequests] = useState<RepairView['requests']>(new Map())
  const [minute, setMinute] = useState(0)
  /** What waits for the user's word about a device isn't mended by itself. */
  const currentBroken = useEffectEvent(() => broken.filter((message) => !message.omemoTrustHelp))

  useEffect(() => {
    if (!ids || !known) return
    let live = true
    let asking = false
    const check = () => {
      const now = getRepairPhase(peer)
      setPhase(now)
      if (now === 'idle' && isReady() && currentBroken().some(needsRequest))
        void maybeAutoRepair(peer, { existing: true })
      if (now !== 'ok' || asking) return
      asking = true
      requestCopies(peer, currentBroken(), () => live && isReady())
        .catch((error: unknown) => log.warn('omemo', 'message recovery scheduling failed', error))
        .finally(() => (asking = false))
    }
    check()
    const stopListening = onOmemoRepairChange(check)
    const timer = setInterval(() => {
      setMinute((count) => count + 1) // requests expire with time
      check()
    }, CHECK_MS)
    return () => {
      live = false
      stopListening()
      clearInterval(timer)
    }
  }, [account, peer, ids, known])

  /** The user's own request for one message. */
  const requestCopy = async ({ id }: ChatMessage) => {
    const note = (text: string) => setRequests((others) => new Map(others).set(id, text))
    note('busy')
    try {
      const asked = await recovery.request(peer, id)
      note(
        asked
          ? 'Запросили защищённую копию. Ждём устройство отправителя.'
          : 'Не удалось запросить копию. Проверьте устройства в параметрах шифрования.',
      )
    } catch (error) {
      note(userErrorText(error))
    }
  }

  // A new record each minute draws the rows anew.
  const repair = useMemo<RepairView>(
    () => ({ phase: ids ? phase : 'idle', requests, minute }),
    [ids, phase, requests, minute],
  )
  return { repair, requestCopy }
}
