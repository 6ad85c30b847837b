import { COMMAND_MAX_CHARS, WAKE_INPUT_MAX_CHARS } from '@/assistant/commands/limits'
import { normalizeSpokenCommand } from '@/assistant/commands/spokenForms'

const normalizeAssistantInput = (text: string): string =>
  text.length > WAKE_INPUT_MAX_CHARS ? '' : text.normalize('NFC').trim().replace(/\s+/gu, ' ')

const GAP = '[ ,.!?;:…–—-]'
const WAKE_PHRASE = new RegExp(`^х[эе]й(?:${GAP}*тре|${GAP}+тэ[ -]+эр[ -]+е)(?=$|[ ,.!?;:…–—]|- )${GAP}*`, 'iu')

/** What follows the wake phrase; null without one. */
function afterWakePhrase(text: string): string | null {
  const wake = WAKE_PHRASE.exec(text)
  if (!wake) return null
  const command = text.slice(wake[0].length)
  return command.length > COMMAND_MAX_CHARS ? null : command
}

/** Null when the text doesn't begin with "Хэй ТРЕ". The command is null when nothing usable follows. */
export function matchWakePhrase(text: string): { command: string | null } | null {
  const command = afterWakePhrase(normalizeAssistantInput(text))
  return command === null ? null : { command: normalizeSpokenCommand(command) || null }
}

/** The command in the form that the parser reads, with or without a wake phrase before it; empty for none. */
export function commandText(text: string): string {
  const input = normalizeAssistantInput(text)
  return normalizeSpokenCommand(afterWakePhrase(input) ?? input)
}
