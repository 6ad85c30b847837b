/** What one check found. "skip": it can't be told now. */
export interface SelfCheckRow {
  name: string
  level: 'ok' | 'warn' | 'bad' | 'skip'
  detail: string
  advice?: string
}

export const SELF_CHECK_MARKS: Record<SelfCheckRow['level'], string> = { ok: '✓', warn: '!', bad: '✕', skip: '·' }
