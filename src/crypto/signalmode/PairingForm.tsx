import { useState } from 'react'
import { SignalFingerprint } from '@/crypto/signalmode/SignalFingerprint'
import { Button } from '@/look/controls/Button'
import { TextArea } from '@/look/controls/Field'
import { CheckBox } from '@/look/controls/Switch'

const CARD_LIMIT = 8192

interface PairingFormProps {
  busy: boolean
  /** Runs an action; when it fails, `failureText` is shown. */
  run: (action: () => Promise<void>, failureText: string) => Promise<void>
  inspect: (card: string) => Promise<{ fingerprint: string }>
  pair: (card: string) => Promise<void>
}

/** Takes the other person's code, and pairs with it once the two compared its fingerprint. */
export function PairingForm({ busy, run, inspect, pair }: PairingFormProps) {
  const [card, setCard] = useState('')
  const [fingerprint, setFingerprint] = useState('')
  const [matches, setMatches] = useState(false)
  const edit = (text: string) => {
    setCard(text)
    setFingerprint('')
    setMatches(false)
  }
  const show = () =>
    run(
      async () => setFingerprint((await inspect(card.trim())).fingerprint),
      'Код недействителен или относится к другому диалогу.',
    )
  return (
    <>
      <TextArea
        label="Код собеседника"
        maxLength={CARD_LIMIT}
        spellCheck={false}
        disabled={busy}
        value={card}
        onChange={(event) => edit(event.target.value)}
      />
      <Button disabled={busy || !card.trim()} onClick={() => void show()}>
        Показать отпечаток
      </Button>
      {fingerprint && (
        <>
          <SignalFingerprint caption="Сверьте этот отпечаток с собеседником голосом или лично." text={fingerprint} />
          <CheckBox label="Отпечаток совпадает" checked={matches} onChange={setMatches} />
          <Button
            disabled={busy || !matches}
            onClick={() =>
              void run(() => pair(card.trim()), 'Не удалось связать устройства. Проверьте код и отпечаток.')
            }
          >
            Связать устройства
          </Button>
        </>
      )}
    </>
  )
}
