import { useEffect, useRef } from 'react'
import { DrawerHead } from '@/link/view/DrawerHead'
import { SessionChat } from '@/link/view/SessionChat'

interface ChatDrawerProps {
  draft: string
  onDraft: (draft: string) => void
  onClose: () => void
}

export function ChatDrawer({ draft, onDraft, onClose }: ChatDrawerProps) {
  const region = useRef<HTMLElement>(null)
  useEffect(() => region.current!.querySelector('input')!.focus({ preventScroll: true }), [])
  return (
    <section ref={region} className="link-drawer" aria-label="Чат сеанса">
      <DrawerHead closeLabel="Закрыть чат" onClose={onClose}>
        <strong>Чат сеанса</strong>
      </DrawerHead>
      <SessionChat draft={draft} onDraft={onDraft} empty="Сообщений в сеансе пока нет." />
    </section>
  )
}
