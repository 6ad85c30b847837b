import { showToast } from '@/core/notify/toast'
import { copyTextQuietly } from '@/core/window/copyText'
import type { OwnDeviceRow } from '@/crypto/manager/deviceListing'
import { canConfirm } from '@/crypto/screens/ContactDevice'
import { splitFingerprint } from '@/crypto/screens/fingerprintLines'
import { TRUST_UI } from '@/crypto/trust/deviceTrust'
import { Button } from '@/look/controls/Button'
import { IconButton } from '@/look/controls/IconButton'

export async function copyFingerprint(text: string): Promise<void> {
  showToast((await copyTextQuietly(text)) ? 'Скопировано' : 'Не удалось скопировать')
}

export function Fingerprint({ text }: { text: string }) {
  const [first, second] = splitFingerprint(text)
  return (
    <code>
      {first}
      {second && <br />}
      {second}
    </code>
  )
}

interface OwnDeviceProps {
  device: OwnDeviceRow
  /** The server is busy with another change. */
  busy: boolean
  onTrust: (device: OwnDeviceRow) => void
  onRemove: (device: OwnDeviceRow) => void
}

/** Another device of the account. */
export function OwnDevice({ device, busy, onTrust, onRemove }: OwnDeviceProps) {
  const { deviceId, fingerprint, active, trust } = device
  return (
    <li className={`device${active ? '' : ' device-inactive'}`}>
      <div className="device-text">
        <Fingerprint text={fingerprint} />
        <small>
          <span className={`device-${trust.level}`}>{`🛡 ${TRUST_UI[trust.level]}`}</span>
          <span>
            {`ID ${deviceId}`}
            {!active && ' · неактивно'}
            {!trust.allowEncrypt && ' · не для отправки'}
          </span>
        </small>
      </div>
      <div className="device-tools">
        <Button
          title="Доверять / проверить"
          disabled={trust.level !== 'verified' && !canConfirm(device)}
          onClick={() => onTrust(device)}
        >
          {trust.reason === 'new_device' ? 'Проверить' : '🛡'}
        </Button>
        <IconButton icon="copy" label="Копировать отпечаток" onClick={() => void copyFingerprint(fingerprint)} />
        <IconButton icon="close" label="Убрать из списка на сервере" disabled={busy} onClick={() => onRemove(device)} />
      </div>
    </li>
  )
}
