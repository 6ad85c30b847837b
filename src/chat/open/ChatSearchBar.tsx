import { closeChatSearch, openChatSearch, setChatSearchQuery, useChatScreen } from '@/chat/chatScreenStore'
import type { ChatSearch } from '@/chat/open/useChatSearch'
import { writeOn } from '@/chat/text/chatEvents'
import { isDialogOpen, isFindShortcut } from '@/core/window/shortcuts'
import { Field } from '@/look/controls/Field'
import { IconButton } from '@/look/controls/IconButton'

/** The shell may have no search of its own, and the word one looks for would go to the friend. */
export function findByKey(event: KeyboardEvent): void {
  if (event.defaultPrevented || !isFindShortcut(event) || isDialogOpen()) return
  event.preventDefault()
  openChatSearch()
  document.querySelector<HTMLInputElement>('.chat-search input')?.select() // it was open already
}

function close(): void {
  closeChatSearch()
  writeOn()
}

function foundText({ count, selected, looking, since }: ChatSearch): string {
  if (looking) return 'Ищем раньше…'
  if (count) return `${selected + 1}/${count}${since ? '+' : ''}`
  return since ? `0 с ${new Date(since).toLocaleDateString('ru')}` : '0'
}

export function ChatSearchBar({ search }: { search: ChatSearch }) {
  const { count, step } = search
  const query = useChatScreen((screen) => screen.chatSearchQuery)
  return (
    <div className="chat-search" role="search">
      <Field
        label="Поиск в этом чате"
        hideLabel
        icon="search"
        type="search"
        enterKeyHint="search"
        placeholder="Поиск в этом чате…"
        autoFocus
        value={query}
        onChange={(event) => setChatSearchQuery(event.target.value)}
        onKeyDown={(event) => {
          if (event.key !== 'Escape' && event.key !== 'Enter') return
          event.preventDefault()
          if (event.key === 'Escape') close()
          else step(event.shiftKey ? -1 : 1)
        }}
      >
        <span className="chat-search-count ui-hint" role="status">
          {search.query.trim() && foundText(search)}
        </span>
      </Field>
      <IconButton
        icon="arrow-up"
        title="Предыдущее (Shift+Enter)"
        label="Предыдущее"
        data-each-press
        disabled={!count}
        onClick={() => step(-1)}
      />
      <IconButton
        icon="arrow-down"
        title="Следующее (Enter)"
        label="Следующее"
        data-each-press
        disabled={!count}
        onClick={() => step(1)}
      />
      <IconButton icon="close" title="Закрыть" label="Закрыть поиск" onClick={close} />
    </div>
  )
}
