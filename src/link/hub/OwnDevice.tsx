import { useEffect, useRef, useState } from 'react'
import { hasDisplayMediaApi } from '@/calls/capture/captureSupport'
import { copyText } from '@/core/window/copyText'
import { describeLinkCapabilities, linkCapabilities } from '@/link/device/capabilities'
import { formatDeviceNumber } from '@/link/device/deviceNumber'
import type { LinkKind } from '@/link/frames/packet'
import type { ComputerPassword } from '@/link/hub/useComputerPassword'
import { Button } from '@/look/controls/Button'
import { Card } from '@/look/controls/Card'
import { HelpPopover } from '@/look/controls/HelpPopover'
import { IconButton } from '@/look/controls/IconButton'
import { Switch } from '@/look/controls/Switch'
import { Icon } from '@/look/icons/Icon'

const LINK_KIND_WORDS = { windows: 'компьютер', android: 'телефон', web: 'браузер' }
const KIND_ICONS = { windows: 'monitor', android: 'phone', web: 'globe' } as const
const COPIED_MS = 1800

/** Which text was copied a moment ago. */
function useCopied() {
  const [copied, setCopied] = useState<'id' | 'pin' | null>(null)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(timer.current), [])
  const copy = async (what: 'id' | 'pin', text: string) => {
    if (!(await copyText(text, what === 'id' ? 'Номер скопирован' : 'Пароль скопирован'))) return
    clearTimeout(timer.current)
    setCopied(what)
    timer.current = setTimeout(() => setCopied(null), COPIED_MS)
  }
  return { copied, copy: (what: 'id' | 'pin', text: string) => void copy(what, text) }
}

interface LinkHelpProps {
  kind: LinkKind
  hasNumber: boolean
  opensByPassword: boolean
}

function LinkHelp({ kind, hasNumber, opensByPassword }: LinkHelpProps) {
  const windows = kind === 'windows'
  const can = linkCapabilities(kind, hasDisplayMediaApi(), opensByPassword)
  const control = can.unattended ? 'да, сразу после входа по паролю' : can.control ? 'да, кнопкой в сеансе' : 'нет'
  return (
    <HelpPopover title="Что умеет Link" support>
      <p>
        Устройство: {LINK_KIND_WORDS[kind]}.{' '}
        {windows ? describeLinkCapabilities(can) : 'С этого устройства можно открыть сеанс на компьютере Windows.'}
      </p>
      <ul>
        <li>Показать свой экран в Линке: {windows && can.screen ? 'да' : 'нет'}</li>
        <li>Управление: {control}</li>
        <li>Файлы: {can.files ? 'да' : 'нет'}</li>
      </ul>
      <p>
        Сначала свяжите устройства с выбранным контактом, затем отправьте запрос. Пароль служит для входа без
        подтверждения, если вы включили такой доступ на Windows.
      </p>
      {!hasNumber && <p>Номер не сохранился: хранилище приложения недоступно.</p>}
      <p>Окно входа Windows и запрос администратора не нажимаются.</p>
    </HelpPopover>
  )
}

interface OwnDeviceProps {
  kind: LinkKind
  myNumber: string | null
  own: ComputerPassword
  /** Somebody controls this computer: its password and rights stay. */
  locked: boolean
}

/** One line above the tabs of a phone. */
export function OwnNumberBar({ kind, myNumber, own }: Omit<OwnDeviceProps, 'locked'>) {
  const { copied, copy } = useCopied()
  return (
    <section className="link-own-bar" aria-label="Это устройство">
      <Icon name={KIND_ICONS[kind]} size={24} />
      <div>
        <span className="ui-hint">Мой номер</span>
        <strong className="link-number">{myNumber ? formatDeviceNumber(myNumber) : 'Недоступен'}</strong>
      </div>
      {myNumber && (
        <IconButton
          icon={copied === 'id' ? 'check' : 'copy'}
          title="Скопировать номер"
          label="Скопировать мой номер"
          onClick={() => copy('id', formatDeviceNumber(myNumber))}
        />
      )}
      <LinkHelp kind={kind} hasNumber={Boolean(myNumber)} opensByPassword={own.isOpen} />
    </section>
  )
}

export function OwnDevice({ kind, myNumber, own, locked }: OwnDeviceProps) {
  const { copied, copy } = useCopied()
  const windows = kind === 'windows'
  return (
    <Card className="link-own" aria-label="Это устройство">
      <header className="link-own-head">
        <Icon name={KIND_ICONS[kind]} size={24} />
        <div>
          <h3>Мой номер</h3>
          <span className="ui-hint">{windows ? 'Компьютер Windows' : 'Подключение к компьютеру Windows'}</span>
        </div>
        <LinkHelp kind={kind} hasNumber={Boolean(myNumber)} opensByPassword={own.isOpen} />
      </header>
      <div className="link-own-line">
        <strong className="link-number">{myNumber ? formatDeviceNumber(myNumber) : 'Номер недоступен'}</strong>
        {myNumber && (
          <Button
            small
            icon={copied === 'id' ? 'check' : 'copy'}
            onClick={() => copy('id', formatDeviceNumber(myNumber))}
          >
            {copied === 'id' ? 'Скопировано' : 'Скопировать'}
          </Button>
        )}
      </div>
      {windows && (
        <div className="link-own-line">
          <span>
            Пароль этого компьютера
            <span className="link-password">{own.password || 'Скрыт'}</span>
          </span>
          {own.password && (
            <IconButton
              icon={copied === 'pin' ? 'check' : 'copy'}
              title="Скопировать пароль"
              label="Скопировать пароль компьютера"
              onClick={() => copy('pin', own.password)}
            />
          )}
          <Button small disabled={locked || !myNumber} onClick={own.rotate}>
            Поменять пароль
          </Button>
        </div>
      )}
      <Switch
        label="Доступ без подтверждения"
        hint={windows ? 'Вход по номеру и паролю, пока запущен Tremzor' : 'Включается на компьютере Windows'}
        checked={own.isOpen}
        disabled={locked || !windows}
        onChange={own.setOpen}
      />
      {locked && <p className="ui-hint">Пока идёт управление, пароль и разрешения здесь не меняются.</p>}
    </Card>
  )
}
