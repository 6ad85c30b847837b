import { useState } from 'react'
import { announce } from '@/core/appBus'
import { confirmAction } from '@/core/ask/confirm'
import { bareJid, sameBareJid } from '@/core/jid'
import { showToast } from '@/core/notify/toast'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'
import { type OwnDeviceRow, type OwnFingerprint, refuseDevices } from '@/crypto/manager/deviceListing'
import { diagnoseAndFix } from '@/crypto/manager/diagnosis'
import { forceAnnounce } from '@/crypto/manager/omemoManager'
import { purgeOtherOwnDevices, removeOwnDeviceFromList } from '@/crypto/manager/ownDevices'
import { HistoryMoves } from '@/crypto/screens/HistoryMoves'
import { copyFingerprint, Fingerprint, OwnDevice } from '@/crypto/screens/OwnDevice'
import { RefuseOthers } from '@/crypto/screens/RefuseOthers'
import { useOwnDevices } from '@/crypto/screens/useOwnDevices'
import { setDeviceTrust } from '@/crypto/trust/deviceTrust'
import { decisionWarning } from '@/crypto/trust/trustMap'
import { Button } from '@/look/controls/Button'
import { Card } from '@/look/controls/Card'
import { IconButton } from '@/look/controls/IconButton'
import { Notice } from '@/look/controls/Notice'
import { CheckBox, Switch } from '@/look/controls/Switch'
import { keysErrorText } from '@/xmpp/client/keysElsewhere'
import './screens.css'

const HELP = 'https://xmpp.org/extensions/xep-0384.html'

const PURGE_QUESTION = `Удалить публичные ключи других ваших устройств с сервера?

В списке OMEMO останется только это устройство (Tremzor).
Рабочие устройства появятся снова, но получат сообщения только после сверки отпечатка.
Полезно, если накопились «мертвые» device id.`

const COMES_BACK =
  'Ваши сообщения на него больше не придут. Но когда его откроют, оно вернётся в список и снова получит то, что пишут вам друзья. Если оно потеряно, попросите того, кто ведёт пространство, сменить пароль, а каждого друга – не доверять ему: «Устройства OMEMO» в чате с вами.'

/** The section of the settings on encryption: this device's fingerprint, and the user's decision on the others. */
export function OmemoTrustPane() {
  const account = useSession((session) => bareJid(session.jid))
  const blindTrust = useSettings((settings) => settings.omemoBlindTrust)
  const { own, others, error, loading, reload } = useOwnDevices(account)
  const [withInactive, setWithInactive] = useState(false)
  const [busy, setBusy] = useState(false)
  const [refusal, setRefusal] = useState('')
  const shown = others.filter(({ active }) => active || withInactive)

  /** A change on the server: one at a time. What it answers is shown. */
  async function onServer(change: () => Promise<string | void>): Promise<void> {
    setBusy(true)
    try {
      const report = await change()
      if (report) showToast(report, { sticky: true })
      reload()
    } catch (failure) {
      showToast(keysErrorText(failure))
    } finally {
      setBusy(false)
    }
  }

  async function changeTrust({ deviceId, fingerprint, trust }: OwnDeviceRow): Promise<void> {
    const level = trust.level === 'verified' ? 'untrusted' : 'verified'
    const question = `Сверьте отпечаток с разделом «Шифрование» на другом вашем устройстве.\n\n${fingerprint}`
    if (level === 'verified' && !(await confirmAction(question, 'Отпечатки совпадают'))) return
    if (!sameBareJid(useSession.getState().jid, account)) return
    setRefusal('')
    try {
      setDeviceTrust(account, deviceId, level, { expectedFingerprint: fingerprint })
      if (level === 'verified') announce('tremzor-own-device-verified')
      reload()
      setRefusal(await decisionWarning())
    } catch (failure) {
      setRefusal(keysErrorText(failure))
    }
  }

  /**
   * Removing isn't enough: a device that is online, like a lost phone, puts itself back at once and would go on
   * reading.
   */
  async function refuse(removed: readonly number[]): Promise<void> {
    if (removed.length === 0 || !sameBareJid(useSession.getState().jid, account)) return
    refuseDevices(account, removed)
    setRefusal(await decisionWarning())
  }

  async function remove({ deviceId, active }: OwnDeviceRow): Promise<void> {
    const question = `Убрать устройство ${deviceId} из списка OMEMO на сервере?${active ? `\n\n${COMES_BACK}` : ''}`
    if (!(await confirmAction(question, 'Убрать устройство', { danger: true }))) return
    await onServer(async () => {
      await removeOwnDeviceFromList(deviceId)
      if (active) await refuse([deviceId])
    })
  }

  async function purge(): Promise<void> {
    if (!(await confirmAction(PURGE_QUESTION, 'Удалить ключи', { danger: true }))) return
    await onServer(async () => {
      const { kept, removed } = await purgeOtherOwnDevices()
      await refuse(removed.filter((id) => others.find(({ deviceId }) => deviceId === id)?.active !== false))
      return removed.length > 0
        ? `Удалено устройств: ${removed.length}. Остался device ${kept}.`
        : 'Лишних устройств не было.'
    })
  }

  return (
    <div className="trust-pane">
      <h2>Шифрование OMEMO</h2>
      <Card className="trust-always">
        <p>
          Сквозное шифрование по умолчанию
          <small>
            Защищённые сообщения ждут готовности ключей. Для обычного текста в личном чате можно выбрать отправку без
            шифрования.
          </small>
        </p>
        <strong>Всегда</strong>
      </Card>

      <h2>Управление доверием</h2>
      <a href={HELP} target="_blank" rel="noopener noreferrer">
        Подробнее о OMEMO и доверии
      </a>
      <Card>
        <Switch
          label="Слепое доверие"
          hint="Доверие при первом знакомстве. Новые устройства знакомого собеседника всегда нужно проверить по отпечатку."
          checked={blindTrust}
          onChange={(omemoBlindTrust) => useSettings.getState().patch({ omemoBlindTrust })}
        />
      </Card>
      <p>
        Сообщения <em>не уходят открытым текстом</em>, если OMEMO не удался. Устройства контакта:{' '}
        {matchMedia('(pointer: coarse)').matches ? 'зажмите чат' : 'ПКМ по чату'} → «Устройства OMEMO».
      </p>

      <h2>Отпечаток для данного устройства</h2>
      <Card>{own ? <ThisDevice own={own} /> : <p>{missingFingerprint(account, loading, error)}</p>}</Card>

      <h2>Другие устройства, подключённые к вашей учётной записи</h2>
      <p>
        Чтобы исходящие сообщения открывались и на ПК, и на телефоне, сверьте отпечатки и подтвердите каждое устройство
        на другом.
      </p>
      <div className="trust-actions ui-buttons">
        <CheckBox label="Показать неактивные устройства" checked={withInactive} onChange={setWithInactive} />
        <Button kind="danger" disabled={busy || !account} onClick={() => void purge()}>
          Удалить публичные ключи…
        </Button>
        <RefuseOthers
          devices={shown}
          disabled={busy}
          onRefuse={(chosen) => void refuse(chosen.map(({ deviceId }) => deviceId))}
        />
      </div>
      {(refusal || error) && <Notice tone="error">{refusal || error}</Notice>}
      {shown.length > 0 ? (
        <ul>
          {shown.map((device) => (
            <OwnDevice
              key={device.deviceId}
              device={device}
              busy={busy}
              onTrust={(chosen) => void changeTrust(chosen)}
              onRemove={(chosen) => void remove(chosen)}
            />
          ))}
        </ul>
      ) : (
        !error && (
          <p>
            {loading && !own
              ? 'Загрузка устройств…'
              : `Других устройств в списке OMEMO нет${withInactive ? '' : ' (включите «неактивные»)'}.`}
          </p>
        )
      )}

      <div className="trust-actions ui-buttons">
        <Button
          icon="refresh"
          disabled={loading || busy}
          onClick={() => {
            setRefusal('')
            reload()
          }}
        >
          Обновить список
        </Button>
        <Button
          title="Заново опубликовать bundle и device list"
          disabled={busy || !own}
          onClick={() =>
            void onServer(async () => {
              await forceAnnounce()
              showToast('Ключи опубликованы')
            })
          }
        >
          Опубликовать ключи снова
        </Button>
        <Button
          title="Проверить: наш rid в списке? опубликованный ключ = локальный? Чинит автоматически"
          disabled={busy || !account}
          onClick={() => void onServer(diagnoseAndFix)}
        >
          Диагностика OMEMO
        </Button>
      </div>

      <HistoryMoves signedIn={account !== ''} />
    </div>
  )
}

function missingFingerprint(account: string, loading: boolean, error: string | undefined): string {
  if (!account) return 'Войдите в аккаунт, чтобы увидеть отпечаток'
  if (loading) return 'Загрузка…'
  return error ?? 'Отпечаток недоступен – OMEMO ещё инициализируется'
}

function ThisDevice({ own: { deviceId, fingerprint } }: { own: OwnFingerprint }) {
  return (
    <div className="this-device">
      <Fingerprint text={fingerprint} />
      <small className="ui-hint">{`Это устройство · ID ${deviceId}`}</small>
      <IconButton
        icon="copy"
        label="Копировать"
        onClick={() => void copyFingerprint(`${fingerprint}\nDevice-ID: ${deviceId}`)}
      />
      <Button
        kind="plain"
        title={`Device ID ${deviceId}`}
        aria-label={`Копировать Device ID ${deviceId}`}
        onClick={() => void copyFingerprint(String(deviceId))}
      >
        ⌗
      </Button>
    </div>
  )
}
