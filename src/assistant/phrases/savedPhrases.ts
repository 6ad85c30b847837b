import type { AssistantAction } from '@/assistant/commands/assistantIntent'
import { validatePhraseAction } from '@/assistant/phrases/phraseAction'
import {
  accountKey,
  hasControlCharacter,
  readRecords,
  type RecordList,
  sameText,
  writeRecords,
} from '@/assistant/storedRecords'
import { makeId } from '@/core/ids'

export const PHRASE_MAX_CHARS = 80
const MAX_PHRASES = 40

/** The user's own words for one action. */
export interface SavedPhrase {
  id: string
  phrase: string
  action: AssistantAction
}

type Failure = 'invalid' | 'unavailable' | 'missing' | 'duplicate' | 'limit'
export type SavedPhraseResult = { ok: true; phrase: SavedPhrase } | { ok: false; reason: Failure }

const phrasesStorageKey = (jid: string | null) => accountKey('tremzor.tre.phrases.v1:', jid)

/** With single blanks; null for what can be no phrase. */
function normalizePhrase(value: unknown): string | null {
  if (typeof value !== 'string') return null
  const phrase = value.normalize().trim().replace(/\s+/g, ' ')
  return phrase && phrase.length <= PHRASE_MAX_CHARS && !hasControlCharacter(phrase) ? phrase : null
}

const PHRASES: RecordList<SavedPhrase> = {
  name: 'phrases',
  maxLength: 256_000,
  maxCount: MAX_PHRASES,
  read({ id, phrase: text, action: stored }) {
    const phrase = normalizePhrase(text)
    const action = validatePhraseAction(stored)
    return phrase && action ? { id, phrase, action } : null
  },
}

/** Null when the stored list is damaged, or there is none for the account. */
function readPhrases(key: string | null): SavedPhrase[] | null {
  const phrases = readRecords(key, PHRASES)
  const isTwice = phrases?.some(({ phrase }, place) =>
    phrases.slice(0, place).some((other) => sameText(other.phrase, phrase)),
  )
  return isTwice ? null : phrases
}

export const phrasesOfAccount = (jid: string | null): SavedPhrase[] => readPhrases(phrasesStorageKey(jid)) ?? []

/** A command comes without the marks at its end, and nobody speaks them. */
const withoutEndMarks = (phrase: string) => phrase.replace(/[ .!?…]+$/u, '') || phrase

/** The phrase that the text is, whatever the case of its letters and the marks at its end. */
export function findPhrase(jid: string | null, text: string): SavedPhrase | null {
  const wanted = normalizePhrase(text)
  if (!wanted) return null
  const phrases = phrasesOfAccount(jid)
  const spoken = withoutEndMarks(wanted)
  return (
    phrases.find(({ phrase }) => sameText(phrase, wanted)) ??
    phrases.find(({ phrase }) => sameText(withoutEndMarks(phrase), spoken)) ??
    null
  )
}

/** A new phrase, or with an id another wording or action for one that is there. */
export function savePhrase(jid: string, text: string, action: AssistantAction, id?: string): SavedPhraseResult {
  const failed = (reason: Failure): SavedPhraseResult => ({ ok: false, reason })
  const key = phrasesStorageKey(jid)
  const phrase = normalizePhrase(text)
  const clean = validatePhraseAction(action)
  if (!key || !phrase || !clean) return failed('invalid')
  const phrases = readPhrases(key)
  if (!phrases) return failed('unavailable')
  if (id && !phrases.some((other) => other.id === id)) return failed('missing')
  if (phrases.some((other) => other.id !== id && sameText(other.phrase, phrase))) return failed('duplicate')
  if (!id && phrases.length >= MAX_PHRASES) return failed('limit')
  const saved: SavedPhrase = { id: id ?? makeId('tre-'), phrase, action: clean }
  const next = id ? phrases.map((other) => (other.id === id ? saved : other)) : [...phrases, saved]
  return writeRecords(key, PHRASES, next) ? { ok: true, phrase: saved } : failed('unavailable')
}

/** False when it was gone already, or can't be removed. */
export function removePhrase(jid: string, id: string): boolean {
  const key = phrasesStorageKey(jid)
  const phrases = readPhrases(key)
  if (!key || !phrases) return false
  const rest = phrases.filter((phrase) => phrase.id !== id)
  return rest.length < phrases.length && writeRecords(key, PHRASES, rest)
}
