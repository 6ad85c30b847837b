import { observableStore } from '@/core/observableStore'
import { canControlDesk, sendDeskKey, sendDeskText } from '@/link/desk/sendInput'

/** They stay down until the next other key. */
export const LINK_MODIFIER_KEYS = [
  { code: 'ControlLeft', label: 'Ctrl' },
  { code: 'AltLeft', label: 'Alt' },
  { code: 'ShiftLeft', label: 'Shift' },
  { code: 'MetaLeft', label: 'Win' },
] as const

interface Shortcut {
  label: string
  /** Read aloud, where the label isn't enough. */
  spoken?: string
  /** Pressed in this order. */
  keys: readonly string[]
}

export const LINK_SHORTCUT_KEYS: readonly Shortcut[] = [
  { label: 'Esc', keys: ['Escape'] },
  { label: 'Tab', keys: ['Tab'] },
  { label: 'Enter', keys: ['Enter'] },
  { label: 'Del', keys: ['Delete'] },
  { label: 'Ctrl+C', keys: ['ControlLeft', 'KeyC'] },
  { label: 'Ctrl+V', keys: ['ControlLeft', 'KeyV'] },
  { label: 'Ctrl+Z', keys: ['ControlLeft', 'KeyZ'] },
  { label: 'Ctrl+A', keys: ['ControlLeft', 'KeyA'] },
  { label: 'Alt+Tab', keys: ['AltLeft', 'Tab'] },
  { label: 'Win+D', spoken: 'Свернуть окна (Win+D)', keys: ['MetaLeft', 'KeyD'] },
  { label: 'Дисп.', spoken: 'Диспетчер задач (Ctrl+Shift+Esc)', keys: ['ControlLeft', 'ShiftLeft', 'Escape'] },
  { label: '←', spoken: 'Стрелка влево', keys: ['ArrowLeft'] },
  { label: '↑', spoken: 'Стрелка вверх', keys: ['ArrowUp'] },
  { label: '↓', spoken: 'Стрелка вниз', keys: ['ArrowDown'] },
  { label: '→', spoken: 'Стрелка вправо', keys: ['ArrowRight'] },
  { label: 'Home', keys: ['Home'] },
  { label: 'End', keys: ['End'] },
  { label: 'PgUp', keys: ['PageUp'] },
  { label: 'PgDn', keys: ['PageDown'] },
]

const isModifier = (code: string) => LINK_MODIFIER_KEYS.some((modifier) => modifier.code === code)

/** The key on which a Latin letter or a digit stands. */
function charToKeyCode(text: string): string | null {
  if (/^[a-z]$/i.test(text)) return `Key${text.toUpperCase()}`
  return /^[0-9]$/.test(text) ? `Digit${text}` : null
}

/** The keyboard of a view: its latched modifiers, and what presses keys over there. */
export function createKeyboard() {
  /** In the order in which they were latched. */
  const useLatched = observableStore<readonly string[]>(() => [])
  const latched = useLatched.getState

  function releaseLatched(): void {
    for (const code of latched()) sendDeskKey(code, false)
    if (latched().length > 0) useLatched.setState([], true)
  }

  function pressChord(codes: readonly string[]): void {
    if (!canControlDesk()) return
    const fresh = codes.filter((code) => !latched().includes(code))
    for (const code of fresh) sendDeskKey(code, true)
    for (const code of fresh.toReversed()) sendDeskKey(code, false)
    if (!codes.every(isModifier)) releaseLatched()
  }

  return {
    useLatched,
    releaseLatched,
    pressChord,
    /** The other computer has let them go by itself. */
    forgetLatched: () => useLatched.setState([], true),
    toggleModifier(code: string): void {
      if (!canControlDesk()) return
      const isLatched = latched().includes(code)
      sendDeskKey(code, !isLatched)
      useLatched.setState(isLatched ? latched().filter((other) => other !== code) : [...latched(), code], true)
    },
    enterText(text: string): void {
      if (!text || !canControlDesk()) return
      const code = latched().length > 0 ? charToKeyCode(text) : null
      if (code) pressChord([code])
      else sendDeskText(text)
    },
  }
}

export type Keyboard = ReturnType<typeof createKeyboard>
