import { DrawerHead } from '@/link/view/DrawerHead'
import { SessionChat } from '@/link/view/SessionChat'

interface ChatDrawerProps {
  draft: string
  onDraft: (draft: string) => void
  onClose: () => void
}

export const ChatDrawer = ({ draft, onDraft, onClose }: ChatDrawerProps) => (
  <section className="link-drawer" aria-label="Чат сеанса">
    <DrawerHead closeLabel="Закрыть чат" onClose={onClose}>
      <strong>Чат сеанса</strong>
    </DrawerHead>
    <SessionChat draft={draft} onDraft={onDraft} empty="Сообщений в сеансе пока нет." />
  </section>
)
