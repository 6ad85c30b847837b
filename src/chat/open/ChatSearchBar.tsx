import { closeChatSearch, patchChatScreen, setChatSearchQuery, useChatScreen } from '@/chat/chatScreenStore'
import { writeOn } from '@/chat/text/chatEvents'
import { Field } from '@/look/controls/Field'
import { IconButton } from '@/look/controls/IconButton'

interface ChatSearchBarProps {
  /** How many messages were found. */
  count: number
  /** Place of the one on show, from 0. */
  selected: number
}

function close(): void {
  closeChatSearch()
  writeOn()
}

export function ChatSearchBar({ count, selected }: ChatSearchBarProps) {
  const query = useChatScreen((screen) => screen.chatSearchQuery)
  const step = (by: 1 | -1) => {
    if (count) patchChatScreen({ chatSearchIndex: (selected + by + count) % count })
  }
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
          {!query.trim() ? '' : count ? `${selected + 1}/${count}` : '0'}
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
