import { highlightMatches } from '@/chat/list/highlightMatches'
import { MAX_SEARCH_HITS, type MessageSearchHit } from '@/chat/list/searchLoadedMessages'
import { chatTimeLabel } from '@/chat/list/timeLabels'
import { Icon } from '@/look/icons/Icon'
import './search.css'

interface MessageSearchResultsProps {
  hits: readonly MessageSearchHit[]
  query: string
  /** The name of a chat. */
  nameFor: (jid: string) => string
  onSelect: (hit: MessageSearchHit) => void
  now: number
}

/** Messages that hold the text of the list's search field, below the chats that it found. */
export function MessageSearchResults({ hits, query, nameFor, onSelect, now }: MessageSearchResultsProps) {
  return (
    <section className="message-hits" aria-label="Результаты поиска сообщений">
      <header>
        <h3>Сообщения{hits.length > 0 && ` · ${hits.length}`}</h3>
        {hits.length === MAX_SEARCH_HITS && <span>Последние {MAX_SEARCH_HITS}</span>}
        <p>Загруженная история</p>
      </header>
      {hits.length === 0 && (
        <p className="message-hits-none ui-hint" role="status">
          В загруженных чатах совпадений нет
        </p>
      )}
      {hits.map((hit) => {
        const name = nameFor(hit.jid)
        return (
          <button
            key={`${hit.jid} ${hit.messageKey}`}
            type="button"
            className="message-hit"
            title={`Открыть сообщение в чате «${name}»`}
            onClick={() => onSelect(hit)}
          >
            <Icon name={hit.field === 'fileName' ? 'attach' : 'chat'} size={18} />
            <span className="ui-cut">{name}</span>
            <HitTime ts={hit.ts} now={now} />
            <span className="message-hit-text">
              {hit.field === 'fileName' && 'Файл · '}
              {highlightMatches(hit.snippet, query)}
            </span>
          </button>
        )
      })}
    </section>
  )
}

function HitTime({ ts, now }: { ts: number; now: number }) {
  const date = new Date(ts)
  const label = chatTimeLabel(ts, now)
  if (!label || Number.isNaN(date.getTime())) return null
  return (
    <time dateTime={date.toISOString()} title={date.toLocaleString('ru-RU')}>
      {label}
    </time>
  )
}
