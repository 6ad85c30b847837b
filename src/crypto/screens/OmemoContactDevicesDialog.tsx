import { useEffect, useRef, useState } from 'react'
import { confirmAction } from '@/core/ask/confirm'
import { bareJid } from '@/core/jid'
import { useSession } from '@/core/session/sessionStore'
import { type OwnDeviceRow, refuseDevices, setContactDeviceTrust } from '@/crypto/manager/deviceListing'
import { isDeviceListRefused, isDeviceListUnreadable, knownDeviceIds } from '@/crypto/manager/deviceLists'
import { canConfirm, ContactDevice } from '@/crypto/screens/ContactDevice'
import { openEncryptionSettings } from '@/crypto/screens/openEncryptionSettings'
import { RefuseOthers } from '@/crypto/screens/RefuseOthers'
import { useContactDevices } from '@/crypto/screens/useContactDevices'
import { decisionWarning, hasConfirmedDevice } from '@/crypto/trust/trustMap'
import { Button } from '@/look/controls/Button'
import { EmptyState } from '@/look/controls/EmptyState'
import { Notice } from '@/look/controls/Notice'
import { Dialog } from '@/look/dialogs/Dialog'
import { keysErrorText } from '@/xmpp/client/keysElsewhere'
import './screens.css'

interface OmemoContactDevicesDialogProps {
  peerJid: string
  peerName: string
  /** A message to the contact is held back. */
  forSending?: boolean
  /** It goes out by itself once every device is confirmed. */
  waitingForTrust?: boolean
  /** A new device can't open a file that was sent to him. */
  closedFile?: boolean
  /** Given only while the message may go out unencrypted. */
  onSendWithoutOmemo?: () => Promise<void>
  onClose: () => void
}

function whyNone(peer: string): string {
  if (isDeviceListRefused(peer))
    return 'Сообщения уйдут, когда собеседник примет вас в контакты. Если ответа нет, проверьте адрес.'
  return isDeviceListUnreadable(peer)
    ? 'Список устройств не загрузился. Нажмите «Обновить».'
    : 'Собеседник ещё не входил в программу.'
}

/** Most new devices are a friend's new phone, and nobody tells him why nothing comes there. */
const REFUSING_NEW =
  'Это новое устройство – возможно, новый телефон собеседника. На нём не прочитают то, что вы пишете.'

/** The devices that can read what is written to a contact, and the user's decision on each. */
export function OmemoContactDevicesDialog({
  peerJid,
  peerName,
  forSending = false,
  waitingForTrust = false,
  closedFile = false,
  onSendWithoutOmemo,
  onClose,
}: OmemoContactDevicesDialogProps) {
  const account = useSession((session) => bareJid(session.jid))
  const { devices, error, loading, reload } = useContactDevices(account, peerJid)
  const [refusal, setRefusal] = useState('')
  const [busy, setBusy] = useState<'trust' | 'plain'>()
  const shown = useRef<OwnDeviceRow[]>(undefined)
  useEffect(() => {
    shown.current = devices
    return () => {
      shown.current = undefined
    }
  }, [devices])

  /** Those that were in use until now: with the first confirmed device only confirmed ones count. */
  function silencedBy({ deviceId }: OwnDeviceRow): string {
    const others = (hasConfirmedDevice(peerJid) ? [] : (devices ?? [])).filter(
      (other) => other.deviceId !== deviceId && other.active && other.listed && other.trust.allowEncrypt,
    )
    const ids = others.map((other) => other.deviceId).join(', ')
    return ids && `\n\nДругие его устройства замолчат, пока вы не сверите и их: ${ids}.`
  }

  async function decide(device: OwnDeviceRow, level: 'verified' | 'untrusted'): Promise<void> {
    const { deviceId, fingerprint, trust } = device
    setBusy('trust')
    setRefusal('')
    try {
      const question = `Вы сверили отпечаток устройства ${deviceId} с собеседником голосом или лично?\n\n${fingerprint}${silencedBy(device)}`
      if (level === 'verified' && !(await confirmAction(question, 'Доверять устройству'))) return
      const isNew = level === 'untrusted' && trust.reason === 'new_device'
      if (isNew && !(await confirmAction(REFUSING_NEW, 'Не доверять', { danger: true }))) return
      if (shown.current !== devices) return // the answer was about another list
      setContactDeviceTrust(peerJid, deviceId, level, fingerprint)
      reload()
      setRefusal(await decisionWarning())
    } catch (failure) {
      setRefusal(keysErrorText(failure))
    } finally {
      setBusy(undefined)
    }
  }

  async function refuse(others: readonly OwnDeviceRow[]): Promise<void> {
    refuseDevices(
      peerJid,
      others.map(({ deviceId }) => deviceId),
    )
    setRefusal(await decisionWarning())
  }

  function refresh(): void {
    setRefusal('')
    reload()
  }

  async function sendPlain(): Promise<void> {
    setBusy('plain')
    try {
      await onSendWithoutOmemo?.()
    } finally {
      setBusy(undefined)
    }
  }

  const hasFingerprints = devices !== undefined && devices.length > 0
  const isNext = (device: OwnDeviceRow) =>
    device.listed && device.trust.level !== 'verified' && !device.refused && canConfirm(device)
  const next = devices?.find(isNext)
  return (
    <Dialog
      wide
      growing
      title={
        waitingForTrust || closedFile
          ? 'Подтвердите устройства собеседника'
          : !forSending
            ? 'Устройства OMEMO'
            : hasFingerprints || error
              ? 'Не удалось зашифровать сообщение'
              : 'Сообщение ждёт собеседника'
      }
      onClose={onClose}
      actions={
        <>
          <Button icon="refresh" disabled={loading || busy !== undefined} onClick={refresh}>
            Обновить
          </Button>
          <Button kind={next ? 'quiet' : 'filled'} onClick={onClose}>
            Готово
          </Button>
        </>
      }
    >
      {hasFingerprints && (
        <p>
          {waitingForTrust &&
            'Сообщение ждёт проверки. После подтверждения всех ключей Tremzor отправит его автоматически. '}
          {closedFile && 'На новом устройстве не откроются ваши фото и файлы, пока вы его не подтвердите. '}
          Сверьте каждый отпечаток с собеседником голосом или лично. Это буквы и цифры ниже. У собеседника они в
          «Паспорт → Параметры → Шифрование».
        </p>
      )}
      {/* What goes out from a second device looks sent, and nobody there can say that it stays closed. */}
      {hasFingerprints && knownDeviceIds(account).length > 1 && (
        <p>Пусть он сверит и ваш: до этого вместо сообщений и фото с нового устройства он видит замок.</p>
      )}
      {(devices?.length ?? 0) > 1 && (
        <p>Новый телефон собеседника подтвердите. Потерянному или проданному откажите в доверии.</p>
      )}
      {(refusal || error) && <Notice tone="error">{refusal || error}</Notice>}
      <p className="devices-of ui-hint">{`${peerName} · ${peerJid}`}</p>
      {hasFingerprints ? (
        <ul className="devices">
          {devices.map((device) => (
            <ContactDevice
              key={device.deviceId}
              device={device}
              disabled={busy !== undefined}
              next={device === next}
              onDecide={(chosen, level) => void decide(chosen, level)}
            />
          ))}
        </ul>
      ) : (
        loading && !devices && <EmptyState icon="loading" title="Загрузка…" />
      )}
      {hasFingerprints && (
        <div className="device-decisions">
          <Button kind="plain" onClick={openEncryptionSettings}>
            Мой отпечаток
          </Button>
          <RefuseOthers devices={devices} disabled={busy !== undefined} onRefuse={(others) => void refuse(others)} />
        </div>
      )}
      {devices?.length === 0 && <p>{whyNone(peerJid)}</p>}
      {onSendWithoutOmemo && (
        <Button kind="danger" busy={busy === 'plain'} disabled={busy !== undefined} onClick={() => void sendPlain()}>
          Отправить сейчас без шифрования
        </Button>
      )}
    </Dialog>
  )
}
