import { type ReactNode, useRef } from 'react'
import { isMobileShell } from '@/core/platform/detect'
import { copyText } from '@/core/window/copyText'
import { formatDeviceNumber, padDeviceNumber, withoutWords } from '@/link/device/deviceNumber'
import { ownLinkKind } from '@/link/frames/packet'
import { LinkQrImage } from '@/link/pairing/QrImage'
import { usePairing } from '@/link/pairing/usePairing'
import { Button } from '@/look/controls/Button'
import { Field } from '@/look/controls/Field'
import { IconButton } from '@/look/controls/IconButton'
import { Notice } from '@/look/controls/Notice'
import { Tabs } from '@/look/controls/Tabs'
import '@/link/link.css'
import './pairing.css'

interface LinkPairingPanelProps {
  /** The account's bare JID and this device's number. */
  owner: string
  deviceId: string
  /** The contact's bare JID and name. */
  peer: string
  name: string
  /** A session runs. */
  busy: boolean
  /** The device to link with, where it is known. */
  targetNumber: string
  mobile?: boolean
  onConnect: () => void
  onClose: () => void
}

const openHere = (heading: HTMLElement | null) => {
  heading?.focus({ preventScroll: true })
  heading?.scrollIntoView({ block: 'nearest' })
}

/** It stands below the forms, where a small window ends. */
const seen = (answer: HTMLElement | null) => answer?.scrollIntoView({ block: 'nearest' })

/** Links this device with one of a contact's, or breaks that link. */
export function LinkPairingPanel(props: LinkPairingPanelProps) {
  const { name, busy, mobile = false, onConnect, onClose } = props
  const pairing = usePairing(props)
  const { pair, awaited, code, error, working, tab, setTab } = pairing
  const locked = working || busy

  let content: ReactNode
  if (code)
    content = (
      <div className="link-code">
        <LinkQrImage code={code} />
        <div className="link-stack">
          <Field label="Код для контакта" readOnly value={code} onFocus={(event) => event.currentTarget.select()} />
          <div className="ui-buttons">
            <Button
              kind="filled"
              icon="copy"
              onClick={() => {
                if (pairing.isCurrent()) void copyText(code, 'Код связи скопирован')
              }}
            >
              Скопировать код
            </Button>
            <Button onClick={pairing.hideCode}>Готово</Button>
          </div>
          <p className="ui-hint">
            У контакта есть 10 минут, чтобы выбрать вас в Линке и отсканировать QR или вставить код.
          </p>
        </div>
      </div>
    )
  else if (pair && awaited)
    content = (
      <>
        <Notice title={`Код создан, ждём ${name}`}>
          {`Его примет только устройство с номером ${formatDeviceNumber(padDeviceNumber(pair.id))}, в течение 10 минут после создания. Если номер не тот или время вышло, создайте другой код.`}
        </Notice>
        <div className="ui-buttons">
          <Button kind="filled" disabled={locked} onClick={pairing.takeCodeBack}>
            Другой код
          </Button>
          <Button disabled={locked} onClick={onConnect}>
            Запросить доступ
          </Button>
        </div>
      </>
    )
  else if (pair)
    content = (
      <>
        <Notice tone="ok" title={`Связано · ${formatDeviceNumber(padDeviceNumber(pair.id))}`}>
          Устройство подтверждено для {name}.
        </Notice>
        <div className="ui-buttons">
          <Button kind="filled" disabled={locked} onClick={onConnect}>
            Запросить доступ
          </Button>
          <Button kind="danger" disabled={locked} onClick={pairing.unlink}>
            Разорвать связь
          </Button>
        </div>
        {ownLinkKind() === 'windows' && (
          <p className="ui-hint">
            «Запросить доступ» открывает чужой экран. Чтобы помогли вам, подождите: {name} подключится, и появится
            вопрос.
          </p>
        )}
      </>
    )
  else {
    const create = <CreateForm pairing={pairing} locked={locked} />
    const accept = <AcceptForm pairing={pairing} locked={locked} camera={mobile || isMobileShell()} />
    content = mobile ? (
      <Tabs
        label="Способ связи устройств"
        tabs={[
          { id: 'accept', label: 'Принять код / QR' },
          { id: 'create', label: 'Создать код' },
        ]}
        value={tab}
        onChange={setTab}
      >
        {tab === 'create' ? create : accept}
      </Tabs>
    ) : (
      <div className="link-pairing-forms">
        {create}
        {accept}
      </div>
    )
  }

  return (
    <section className="link-pairing">
      <header>
        <IconButton icon="arrow-left" label={mobile ? 'Назад' : 'К контактам'} onClick={onClose} />
        <h3 ref={openHere} className="ui-cut" tabIndex={-1}>
          {mobile ? name : `Связать устройства · ${name}`}
        </h3>
      </header>
      <Notice icon="shield">
        Код связи конфиденциальный. Передавайте его выбранному контакту по доверенному каналу и принимайте только от
        него.
      </Notice>
      {content}
      {busy && <Notice>Завершите текущий сеанс перед изменением связи.</Notice>}
      {error && (
        <div ref={seen}>
          <Notice tone="error">{error}</Notice>
        </div>
      )}
    </section>
  )
}

type Pairing = ReturnType<typeof usePairing>

const CreateForm = ({ pairing, locked }: { pairing: Pairing; locked: boolean }) => (
  <form
    className="link-stack"
    onSubmit={(event) => {
      event.preventDefault()
      pairing.create()
    }}
  >
    <h4>Создать код</h4>
    <p className="ui-hint">Введите номер устройства контакта, чтобы показать QR или скопировать код.</p>
    <Field
      label="Номер устройства контакта"
      inputMode="numeric"
      autoComplete="off"
      placeholder="123 456 789"
      value={pairing.number}
      disabled={locked}
      onChange={(event) => pairing.setNumber(withoutWords(event.target.value))}
    />
    <Button type="submit" kind="filled" disabled={locked || !pairing.validNumber}>
      Создать код
    </Button>
  </form>
)

function AcceptForm({ pairing, locked, camera }: { pairing: Pairing; locked: boolean; camera: boolean }) {
  const field = useRef<HTMLInputElement>(null)
  const readQr = (file: File) => pairing.readQr(file, () => field.current?.focus())
  return (
    <form
      className="link-stack"
      onSubmit={(event) => {
        event.preventDefault()
        pairing.accept()
      }}
    >
      <h4>Принять код</h4>
      <p className="ui-hint">Отсканируйте QR-код с экрана ПК или вставьте код вручную.</p>
      <div className="ui-buttons">
        {camera && (
          <ImageButton icon="camera" capture disabled={locked} onFile={readQr}>
            Снять QR-код
          </ImageButton>
        )}
        <ImageButton icon="image" disabled={locked} onFile={readQr}>
          QR-код с изображения
        </ImageButton>
      </div>
      <Field
        ref={field}
        label="Код, полученный от контакта"
        type="password"
        autoComplete="off"
        autoCapitalize="off"
        spellCheck={false}
        maxLength={1536}
        value={pairing.received}
        disabled={locked}
        onChange={(event) => pairing.setReceived(event.target.value)}
      />
      <Button type="submit" kind="filled" disabled={locked || !pairing.received.trim()}>
        Принять код
      </Button>
    </form>
  )
}

interface ImageButtonProps {
  icon: 'camera' | 'image'
  /** A new photo instead of a file. */
  capture?: boolean
  disabled: boolean
  onFile: (file: File) => void
  children: string
}

function ImageButton({ icon, capture, disabled, onFile, children }: ImageButtonProps) {
  const picker = useRef<HTMLInputElement>(null)
  return (
    <>
      <Button small icon={icon} disabled={disabled} onClick={() => picker.current?.click()}>
        {children}
      </Button>
      <input
        ref={picker}
        type="file"
        accept="image/*"
        capture={capture ? 'environment' : undefined}
        hidden
        onChange={({ currentTarget }) => {
          const file = currentTarget.files?.[0]
          currentTarget.value = '' // the same picture may be chosen again
          if (file) onFile(file)
        }}
      />
    </>
  )
}
