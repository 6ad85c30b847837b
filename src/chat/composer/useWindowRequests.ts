import { useEffect, useEffectEvent } from 'react'
import { COMPOSER_ATTACH, COMPOSER_FOCUS } from '@/chat/text/chatEvents'
import { type AssistantDraftRequest, onAnnounced } from '@/core/appBus'

interface WindowRequests {
  onFocus: () => void
  onAttach: () => void
  onAssistantDraft: (request: AssistantDraftRequest) => void
}

/** What other screens ask of the open composer. */
export function useWindowRequests(requests: WindowRequests): void {
  const focus = useEffectEvent(requests.onFocus)
  const attach = useEffectEvent(requests.onAttach)
  const insert = useEffectEvent(requests.onAssistantDraft)
  useEffect(() => {
    const onFocus = () => focus()
    const onAttach = () => attach()
    window.addEventListener(COMPOSER_FOCUS, onFocus)
    window.addEventListener(COMPOSER_ATTACH, onAttach)
    const stopDrafts = onAnnounced('tremzor-tre-insert-draft', (request) => insert(request))
    return () => {
      window.removeEventListener(COMPOSER_FOCUS, onFocus)
      window.removeEventListener(COMPOSER_ATTACH, onAttach)
      stopDrafts()
    }
  }, [])
}
