import { type KeyboardEvent, useCallback, useEffect, useRef } from 'react'
import { useDeskState } from '@/link/desk/deskState'
import { getLinkSession } from '@/link/session/sessionState'
import { type Keyboard, LINK_MODIFIER_KEYS, LINK_SHORTCUT_KEYS } from '@/link/view/chords'
import { DrawerHead } from '@/link/view/DrawerHead'
import { Button } from '@/look/controls/Button'
import { Chip } from '@/look/controls/Chip'
import { Field } from '@/look/controls/Field'

/** Pressed over there, instead of acting on the text here. */
const PASSED_ON = ['Tab', 'Escape', 'ArrowLeft', 'ArrowUp', 'ArrowRight', 'ArrowDown']

/** Types into the other computer: what is written leaves at once. */
export function KeyboardDrawer({ keyboard, onClose }: { keyboard: Keyboard; onClose: () => void }) {
  const canControl = useDeskState((desk) => desk.peerArmed)
  const latched = keyboard.useLatched()
  const region = useRef<HTMLElement>(null)

  // A phone's keyboard may still hold the last word in the field.
  const take = useCallback(
    (field: HTMLInputElement) => {
      if (getLinkSession().lost) return // it waits here, where one sees it
      const text = field.value
      field.value = ''
      keyboard.enterText(text)
    },
    [keyboard],
  )
  const press = (keys: readonly string[]) => {
    take(region.current!.querySelector('input')!)
    keyboard.pressChord(keys)
  }

  useEffect(() => {
    const field = region.current!.querySelector('input')!
    const { defaultView } = field.ownerDocument
    const frame = defaultView!.requestAnimationFrame(() => field.focus({ preventScroll: true }))
    return () => {
      defaultView!.cancelAnimationFrame(frame)
      take(field)
      keyboard.releaseLatched()
    }
  }, [keyboard, take])

  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    const { key, currentTarget: field } = event
    const isOver = PASSED_ON.includes(key) || key === 'Enter' || (key === 'Backspace' && !field.value)
    if (!canControl || !isOver) return
    event.preventDefault()
    if (key === 'Enter') take(field)
    keyboard.pressChord([key])
  }
  const chip = (label: string, keys: readonly string[], spoken?: string) => (
    <Chip key={label} title={spoken} aria-label={spoken} disabled={!canControl} onClick={() => press(keys)}>
      {label}
    </Chip>
  )
  return (
    <section
      ref={region}
      className="link-drawer"
      aria-label="Клавиатура и клавиши ПК"
      data-each-press
      // A pressed key leaves the focus in the field, where one types on, and with it a phone's keyboard.
      onMouseDown={(event) => {
        if (!(event.target as Element).closest('input')) event.preventDefault()
      }}
    >
      <DrawerHead closeLabel="Скрыть клавиатуру" onClose={onClose}>
        <Field
          label="Текст для компьютера"
          hideLabel
          placeholder={canControl ? 'Введите текст для компьютера…' : 'Управление не включено на компьютере'}
          disabled={!canControl}
          autoComplete="off"
          autoCapitalize="off"
          autoCorrect="off"
          spellCheck={false}
          enterKeyHint="send"
          onInput={(event) => {
            if (!(event.nativeEvent as InputEvent).isComposing) take(event.currentTarget)
          }}
          onCompositionEnd={(event) => take(event.currentTarget)}
          onKeyDown={onKeyDown}
        />
        {chip('⌫', ['Backspace'], 'Backspace')}
        <Button small kind="filled" disabled={!canControl} onClick={() => press(['Enter'])}>
          Enter
        </Button>
      </DrawerHead>
      <div className="link-keys" role="toolbar" aria-label="Горячие клавиши ПК">
        {LINK_MODIFIER_KEYS.map(({ code, label }) => (
          <Chip
            key={code}
            selected={latched.includes(code)}
            disabled={!canControl}
            onClick={() => keyboard.toggleModifier(code)}
          >
            {label}
          </Chip>
        ))}
        <span role="separator" />
        {LINK_SHORTCUT_KEYS.map(({ label, keys, spoken }) => chip(label, keys, spoken))}
      </div>
    </section>
  )
}
