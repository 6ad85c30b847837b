import { lowerCaseRu } from '@/assistant/commands/foldRussian'

export type TroubleTopic = 'cabin-microphone' | 'cabin-playback' | 'screen-audio'

const LONGEST_QUESTION = 300
const SHORT_COMPLAINTS = ['меня не слышно', 'я не слышу', 'я никого не слышу']

/** Whether one of the first stands before one of the second, or the other way round. */
const nearby = (text: string, first: string, second: string) =>
  new RegExp(`(?:${first}).*(?:${second})|(?:${second}).*(?:${first})`, 'u').test(text)

/** What a question complains of; null when that is nothing the assistant can look into. */
export function classifyTroubleTopic(question: string): TroubleTopic | null {
  const text = lowerCaseRu(question.normalize('NFC').trim())
    .replace(/[\p{P}\s]+/gu, ' ')
    .trim()
  if (!text || text.length > LONGEST_QUESTION) return null
  const asksForScreenSound =
    /экран|монитор|демонстрац/u.test(text) &&
    /звук|аудио/u.test(text) &&
    /показ|покаж|демонстрац|трансляц|шар|переда/u.test(text)
  if (asksForScreenSound) return 'screen-audio'
  if (!/кают|шаттл/u.test(text) && !SHORT_COMPLAINTS.includes(text)) return null
  if (nearby(text, 'меня|микрофон', 'не слыш|не работ')) return 'cabin-microphone'
  if (/не слыш|нет звука/u.test(text) || nearby(text, 'звук', 'пропал|не работ')) return 'cabin-playback'
  return null
}
