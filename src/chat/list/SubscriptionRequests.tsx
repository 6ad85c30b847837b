import { useState } from 'react'
import { userErrorText } from '@/core/errorText'
import { localPart } from '@/core/jid'
import { log } from '@/core/log/logger'
import { showToast } from '@/core/notify/toast'
import { useSession } from '@/core/session/sessionStore'
import { Button } from '@/look/controls/Button'
import { acceptSubRequest, declineSubRequest } from '@/xmpp/roster/subscriptions'

/** People who want to be contacts. */
export function SubscriptionRequests() {
  const requests = useSession((session) => session.subRequests)
  if (requests.length === 0) return null
  return (
    <div className="contact-requests">
      {requests.map((jid) => (
        <SubscriptionRequest key={jid} jid={jid} />
      ))}
    </div>
  )
}

function SubscriptionRequest({ jid }: { jid: string }) {
  const [busy, setBusy] = useState(false)
  const online = useSession((session) => session.conn === 'online')
  const button = { disabled: busy || !online, title: online ? undefined : 'Нет связи' }
  const answer = async (send: (jid: string) => Promise<void>, failure: string) => {
    setBusy(true)
    try {
      await send(jid)
    } catch (error) {
      log.warn('roster', failure, { jid, error })
      showToast(userErrorText(error))
    }
    setBusy(false)
  }
  return (
    <div className="contact-request ui-unasked" data-farewell>
      <p role="alert">
        <strong>{localPart(jid)}</strong> хочет добавить вас в контакты
      </p>
      <p className="contact-request-jid">{jid}</p>
      <Button {...button} kind="filled" onClick={() => void answer(acceptSubRequest, 'accept failed')}>
        Принять
      </Button>
      <Button {...button} onClick={() => void answer(declineSubRequest, 'decline failed')}>
        Отклонить
      </Button>
    </div>
  )
}
