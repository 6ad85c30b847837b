import { Fragment, type ReactNode, useEffect, useState } from 'react'
import { CodeScanner } from '@/crypto/transfer/CodeScanner'
import { shellKeepsHistory } from '@/crypto/recovery/authorizations'
import { ONLY_THE_LAST } from '@/crypto/transfer/historyArchive'
import type { InspectedTransferCode } from '@/crypto/transfer/sendHistory'
import { useSendHistory } from '@/crypto/transfer/useSendHistory'
import { Button } from '@/look/controls/Button'
import { TextArea } from '@/look/controls/Field'
import { Notice } from '@/look/controls/Notice'
import { Progress } from '@/look/controls/Progress'
import { CheckBox } from '@/look/controls/Switch'
import { Dialog } from '@/look/dialogs/Dialog'
import './transfer.css'

const amountOf = ({ chats, messages }: InspectedTransferCode) =>
  shellKeepsHistory()
    ? `Будет передано чатов: ${chats}, сообщений: ${messages}.`
    : 'Будет передана вся переписка: страница сначала прочитает её с сервера, это может занять несколько минут.'

/** Whether this device can read a shown code. Until it is known, it is taken for one that can. */
function useHasCamera(): boolean {
  const [hasCamera, setHasCamera] = useState(true)
  useEffect(() => {
    const look = async () => (await navigator.mediaDevices.enumerateDevices()).some(({ kind }) => kind === 'videoinput')
    look().then(setHasCamera, () => {}) // whoever tries it learns why it can't
  }, [])
  return hasCamera
}

/** Hands the account's history to a new device that shows its code. */
export function SendHistoryDialog({ onClose }: { onClose: () => void }) {
  const { phase, inspect, send, backToInput } = useSendHistory()
  const [text, setText] = useState('')
  const [scanning, setScanning] = useState(false)
  const [cameraFailure, setCameraFailure] = useState('')
  const [markVerified, setMarkVerified] = useState(true)
  const hasCamera = useHasCamera()

  const read = (code: string) => {
    setScanning(false)
    setCameraFailure('')
    void inspect(code)
  }
  const finish = (label: string, onClick: () => void, disabled = false) => (
    <Button kind="filled" disabled={disabled} onClick={onClick}>
      {label}
    </Button>
  )

  const camera = (
    <Fragment key="camera">
      {scanning && (
        <CodeScanner
          onCode={read}
          onFailure={(reason) => {
            setScanning(false)
            setCameraFailure(`Камера недоступна: ${reason}. Скопируйте код на новом устройстве и вставьте сюда.`)
          }}
        />
      )}
      <Button
        icon="camera"
        onClick={() => {
          setCameraFailure('')
          setScanning(!scanning)
        }}
      >
        {scanning ? 'Выключить камеру' : 'Сканировать камерой'}
      </Button>
      {cameraFailure && <Notice tone="error">{cameraFailure}</Notice>}
    </Fragment>
  )
  const field = (
    <TextArea
      key="field"
      label="Код переноса"
      hideLabel
      placeholder={hasCamera ? '…или вставьте код сюда' : 'Вставьте код сюда'}
      value={text}
      onChange={(event) => setText(event.target.value)}
    />
  )

  let content: ReactNode
  let actions: ReactNode
  switch (phase.name) {
    case 'input':
      content = (
        <>
          <p>
            На новом устройстве откройте Паспорт → Параметры → Шифрование → «Получить историю»
            {hasCamera
              ? ' и покажите код сюда.'
              : ', нажмите «Копировать код», перешлите его себе, например почтой, и вставьте сюда.'}
          </p>
          {hasCamera ? [camera, field] : [field, camera]}
        </>
      )
      actions = (
        <>
          <Button onClick={onClose}>Отмена</Button>
          {finish('Далее', () => read(text), !text.trim())}
        </>
      )
      break
    case 'confirm': {
      const { code } = phase
      const matched = code.deviceId !== undefined
      content = (
        <>
          <DeviceMatch code={code} />
          <p>{`${amountOf(code)} Архив шифруется ключом из кода – сервер видит только шифр.`}</p>
          {matched && (
            <CheckBox
              label="Отметить новое устройство как проверенное (OMEMO)"
              checked={markVerified}
              onChange={setMarkVerified}
            />
          )}
        </>
      )
      actions = (
        <>
          <Button onClick={backToInput}>Назад</Button>
          {finish('Передать', () => send(code, markVerified && matched))}
        </>
      )
      break
    }
    case 'working':
      content = <Progress label={phase.text} />
      break
    case 'done':
      content = (
        <>
          <Notice tone="ok">{phase.text}</Notice>
          {phase.partial && <Notice tone="warn">{ONLY_THE_LAST}</Notice>}
        </>
      )
      actions = finish('Готово', onClose)
      break
    case 'error':
      content = <Notice tone="error">{phase.text}</Notice>
      actions = (
        <>
          <Button onClick={onClose}>Закрыть</Button>
          {finish('Попробовать снова', backToInput)}
        </>
      )
  }
  return (
    <Dialog title="Отправить историю" onClose={onClose} actions={actions}>
      {content}
    </Dialog>
  )
}

/** Whether the code is really from a device of this account. */
function DeviceMatch({ code: { fpMatch, deviceId } }: { code: InspectedTransferCode }) {
  switch (fpMatch) {
    case 'ok':
      return (
        <Notice tone="ok">
          {`Отпечаток совпал со списком устройств на сервере${deviceId === undefined ? '' : ` (ID ${deviceId})`} – это точно ваше новое устройство.`}
        </Notice>
      )
    case 'not-found':
      return (
        <Notice tone="error">
          Внимание: отпечаток из кода НЕ найден в списке устройств на сервере. Убедитесь, что код показан именно вашим
          устройством.
        </Notice>
      )
    case 'no-fp':
      return (
        <Notice tone="warn">
          В коде нет отпечатка OMEMO (на новом устройстве шифрование выключено?) – проверить устройство по серверу не
          удалось.
        </Notice>
      )
    case 'omemo-off':
      return <Notice tone="warn">OMEMO на этом устройстве не готова – проверка отпечатка пропущена.</Notice>
  }
}
