import { useEffect, useRef } from 'react'
import type { OwnDeviceRow } from '@/crypto/manager/deviceListing'
import { formatFingerprintLines } from '@/crypto/screens/fingerprintLines'
import { TRUST_UI } from '@/crypto/trust/deviceTrust'
import { Button } from '@/look/controls/Button'

const REASONS = { new_device: ' · ждёт проверки', identity_changed: ' · ключ изменился' }

interface ContactDeviceProps {
  device: OwnDeviceRow
  disabled: boolean
  /** Its confirmation is the next step. */
  next: boolean
  onDecide: (device: OwnDeviceRow, level: 'verified' | 'untrusted') => void
}

export const canConfirm = ({ active, trust }: OwnDeviceRow): boolean => active && trust.reason !== 'identity_changed'

/** One device of a contact, with the user's decision on it. */
export function ContactDevice({ device, disabled, next, onDecide }: ContactDeviceProps) {
  const { deviceId, fingerprint, active, listed, trust, refused } = device
  const [first, second] = formatFingerprintLines(fingerprint)
  const verified = trust.level === 'verified'
  const row = useRef<HTMLLIElement>(null)
  const wasVerified = useRef(verified)
  useEffect(() => {
    // The button that had the focus is gone. Not the one beside it: another Enter would take the trust back.
    const isLost = verified && !wasVerified.current && document.activeElement === document.body
    if (isLost) row.current?.closest<HTMLElement>('[role="dialog"]')?.focus({ preventScroll: true })
    wasVerified.current = verified
  }, [verified])
  return (
    <li ref={row} className={`device${active ? '' : ' device-inactive'}`}>
      <div className="device-text">
        <code>
          {first}
          {second && <br />}
          {second}
        </code>
        <small>
          <span className={`device-${trust.level}`}>{`🛡 ${TRUST_UI[trust.level]}`}</span>
          <span>
            {`ID ${deviceId}`}
            {!active && ' · без ключей'}
            {!listed && ' · сейчас не в списке'}
            {!trust.allowEncrypt && ' · не для отправки'}
            {!refused && trust.reason && REASONS[trust.reason]}
          </span>
        </small>
      </div>
      <div className={`device-decisions${next ? ' device-next' : ''}`}>
        {!verified && (
          <Button
            kind={next ? 'filled' : 'quiet'}
            disabled={disabled || !canConfirm(device)}
            onClick={() => onDecide(device, 'verified')}
          >
            Подтвердить отпечаток
          </Button>
        )}
        {!refused && (
          <Button kind="plain" disabled={disabled} onClick={() => onDecide(device, 'untrusted')}>
            {verified ? 'Отозвать доверие' : 'Не доверять'}
          </Button>
        )}
      </div>
    </li>
  )
}
