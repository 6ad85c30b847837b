import { useEffect, useState } from 'react'
import { log } from '@/core/log/logger'
import { showToast } from '@/core/notify/toast'
import { platformBridge } from '@/core/platform/bridgeTypes'
import { copyText } from '@/core/window/copyText'
import { type ChatMode, setSignalChatMode } from '@/crypto/signalmode/chatMode'
import { PairingForm } from '@/crypto/signalmode/PairingForm'
import { SignalFingerprint } from '@/crypto/signalmode/SignalFingerprint'
import type { SignalChatShell } from '@/crypto/signalmode/signalShell'
import { Button } from '@/look/controls/Button'
import { Notice } from '@/look/controls/Notice'
import { Dialog } from '@/look/dialogs/Dialog'
import { fetchMamHistory } from '@/xmpp/archive/chatHistoryPages'
import './signalMode.css'

const CARD_COPIED = 'Код Signal скопирован'

async function copyCard(card: string): Promise<void> {
  if (await platformBridge()?.clipboardWriteText?.(card)) showToast(CARD_COPIED)
  else await copyText(card, CARD_COPIED)
}

interface SignalModeDialogProps {
  account: string
  peer: string
  mode: ChatMode | null
  /** Only while the shell can encrypt for the account. */
  bridge: SignalChatShell | undefined
  onClose: () => void
}

/** Pairs the two people's computers and chooses how the chat's new messages are encrypted. */
export function SignalModeDialog({ account, peer, mode, bridge, onClose }: SignalModeDialogProps) {
  const [own, setOwn] = useState<{ card: string; fingerprint: string }>()
  const [paired, setPaired] = useState(false)
  const [busy, setBusy] = useState(false)
  const [failure, setFailure] = useState('')

  useEffect(() => {
    let wanted = true
    if (bridge)
      Promise.all([bridge.localCard(account, peer), bridge.paired(account, peer)]).then(
        ([card, isPaired]) => {
          if (!wanted) return
          setOwn(card)
          setPaired(isPaired)
        },
        (error: unknown) => {
          log.warn('omemo', 'Signal keys not available', error)
          if (wanted) setFailure('Ключи Signal недоступны на этом устройстве.')
        },
      )
    return () => {
      wanted = false
    }
  }, [account, peer, bridge])

  /** One action at a time; what it fails with is shown in its own words. */
  async function run(action: () => unknown, failureText: string): Promise<void> {
    setFailure('')
    setBusy(true)
    try {
      await action()
    } catch (error) {
      log.warn('omemo', 'Signal mode action failed', error)
      setFailure(failureText)
    } finally {
      setBusy(false)
    }
  }

  const choose = (next: ChatMode) =>
    run(async () => {
      if (next === 'signal' && !(await bridge?.paired(account, peer))) throw new Error('not paired')
      setSignalChatMode(account, peer, next)
      onClose()
    }, 'Не удалось сменить режим отправки.')

  async function pair(card: string): Promise<void> {
    await bridge!.pair(account, peer, card)
    setPaired(true)
    // Earlier messages of the peer may be readable now.
    fetchMamHistory(peer, { keepCursor: true }).catch(() => {}) // logged there
  }

  return (
    <Dialog
      title="Шифрование диалога"
      onClose={onClose}
      actions={
        mode === 'signal' ? (
          <Button disabled={busy} onClick={() => void choose('omemo')}>
            Отправлять через OMEMO
          </Button>
        ) : (
          <Button kind="filled" disabled={!bridge || !paired || busy} onClick={() => void choose('signal')}>
            Отправлять через Signal
          </Button>
        )
      }
    >
      <p className="signal-peer">{peer}</p>
      <p>
        {bridge
          ? 'Signal передаёт текст между двумя связанными компьютерами Windows.'
          : 'Signal сейчас недоступен. Для новых сообщений можно выбрать OMEMO.'}
      </p>
      {own && (
        <>
          <Button icon="copy" disabled={busy} onClick={() => void copyCard(own.card)}>
            Скопировать мой код
          </Button>
          <SignalFingerprint caption="Мой отпечаток" text={own.fingerprint} />
        </>
      )}
      {bridge && own && !paired && (
        <PairingForm busy={busy} run={run} inspect={(card) => bridge.inspectCard(account, peer, card)} pair={pair} />
      )}
      {failure && <Notice tone="error">{failure}</Notice>}
    </Dialog>
  )
}
