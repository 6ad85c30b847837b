import { assistantAccount } from '@/assistant/account'
import type { AssistantAction, AssistantIntent } from '@/assistant/commands/assistantIntent'
import { MOST_MATCHES, rankByName } from '@/assistant/commands/rankByName'
import { chatsByName, findChats } from '@/assistant/notes/findChats'
import { findNotes, noteTitleOrDefault, notesNow, openNotes } from '@/assistant/notes/findNotes'
import { actionButton } from '@/assistant/panel/actions'
import { clarify, showAnswer } from '@/assistant/panel/conversation'
import { useCabinSnapshot } from '@/cabins/list/useCabinSnapshot'
import { useSession } from '@/core/session/sessionStore'

type SearchIntent = Extract<AssistantIntent, { query: string }>

interface Found {
  text: string
  hits: { label: string; action: AssistantAction }[]
}

const nothing = (text: string): Found => ({ text, hits: [] })

function searchNotes(query: string, account: string): Found {
  const { hits, error } = findNotes(notesNow(account), query)
  return {
    text: error ?? (hits.length > 0 ? 'Заметки Zozazud' : 'Заметки не найдены.'),
    hits: hits
      .slice(0, MOST_MATCHES)
      .map((hit) => ({ label: noteTitleOrDefault(hit), action: { kind: 'note', id: hit.id } })),
  }
}

function searchChats(query: string, groups: boolean): Found {
  const chats = chatsByName()
  const found = findChats(groups ? chats.filter(({ kind }) => kind === 'group') : chats, query)
  if (found.length === 0) return nothing('В списке диалогов совпадений нет.')
  return { text: 'Диалоги', hits: found.map(({ jid, name }) => ({ label: name, action: { kind: 'chat', id: jid } })) }
}

function searchCabins(query: string): Found {
  if (useSession.getState().conn !== 'online') return nothing('Дождитесь подключения, чтобы найти каюту.')
  const { rows, loaded } = useCabinSnapshot.getState()
  const found = rankByName(rows, query)
  if (found.length === 0) return nothing(loaded ? 'Каюта не найдена.' : 'Откройте Шаттл и дождитесь списка кают.')
  return {
    text: 'Доступные каюты',
    hits: found.map(({ jid, name }) => ({ label: name, action: { kind: 'cabin', id: jid } })),
  }
}

/** Lets the browser draw what was just said. */
const painted = () => new Promise<void>((resolve) => requestAnimationFrame(() => setTimeout(resolve)))

export async function answerSearch(intent: SearchIntent, isCurrent: () => boolean): Promise<void> {
  const account = assistantAccount()
  if (!account) return clarify('Войдите в аккаунт, чтобы начать поиск.')
  showAnswer('Ищу совпадения…', [], 'search')
  await painted()
  if (intent.kind === 'note' && isCurrent()) await openNotes(account)
  if (!isCurrent()) return
  const { text, hits } =
    intent.kind === 'note'
      ? searchNotes(intent.query, account)
      : intent.kind === 'chat'
        ? searchChats(intent.query, intent.groups)
        : searchCabins(intent.query)
  const buttons = hits.map(({ label, action }) => actionButton(label, action, account))
  showAnswer(text, buttons, hits.length > 0 ? 'result' : 'clarify')
}
