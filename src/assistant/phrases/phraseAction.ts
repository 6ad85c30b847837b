import type { AssistantAction } from '@/assistant/commands/assistantIntent'
import { findDestination, SETTINGS_SECTIONS } from '@/assistant/commands/commandTables'
import { isFocusLength } from '@/assistant/timers/focusTimer'
import { hasControlCharacter, isPersonJid } from '@/assistant/storedRecords'
import { recordOf } from '@/core/json'

const MAX_ID = 2048

function isTarget(kind: 'note' | 'cabin' | 'chat', id: unknown): id is string {
  if (typeof id !== 'string' || !id.trim() || id.length > MAX_ID || hasControlCharacter(id)) return false
  return kind === 'note' || isPersonJid(id)
}

/** A clean copy of what a phrase may stand for; null for anything else. */
export function validatePhraseAction(value: unknown): AssistantAction | null {
  const { kind, section, destination, minutes, id } = recordOf(value)
  switch (kind) {
    case 'settings': {
      const known = SETTINGS_SECTIONS.find((other) => other === section)
      return known ? { kind, section: known } : null
    }
    case 'navigate': {
      const row = destination && typeof destination === 'object' ? findDestination(destination) : undefined
      return row ? { kind, destination: row.destination } : null
    }
    case 'focus':
      return isFocusLength(minutes) ? { kind, minutes } : null
    case 'note':
    case 'cabin':
    case 'chat':
      return isTarget(kind, id) ? { kind, id } : null
    default:
      return null
  }
}
