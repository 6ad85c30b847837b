import { isMobileShell } from '@/core/platform/detect'
import { useSession } from '@/core/session/sessionStore'
import { HelpPopover } from '@/look/controls/HelpPopover'
import { Button } from '@/look/controls/Button'
import { Row } from '@/look/controls/Row'
import { Icon } from '@/look/icons/Icon'
import { useIsPlaceShown } from '@/media/map/useOwnSharerNames'
import { useRelayConfigured } from '@/passport/binding/relayAddress'
import { type ServiceRow, servicesList } from '@/shell/services/catalog'
import { ServicesHeaderArt } from '@/shell/services/HeaderArt'
import { ScreenTitle } from '@/look/controls/ScreenTitle'
import './services.css'

const PARTNER_OFFER = 'Условия: ВПН 50\u00A0%, Шоп 3\u00A0%, СОС 10\u00A0%. Доступность начислений – в кабинете'

const shortcut = () => (/mac|iphone|ipad/i.test(navigator.platform) ? '⌘ K' : 'Ctrl K')

/** Everything that the space offers besides chats and the passport. */
export function ServicesScreen({ onOpen }: { onOpen: (id: ServiceRow['id']) => void }) {
  const withRelay = useRelayConfigured()
  const isPlaceShown = useIsPlaceShown()
  const hasShortcut = useSession(({ jid }) => jid !== null) && !isMobileShell() // guests have none
  return (
    <div className="services">
      <header className="services-head">
        <ScreenTitle>Сервисы</ScreenTitle>
        <HelpPopover title="Что здесь">
          <p>Всё, кроме Паспорта и Чатов. Паспорт – планета слева внизу, Чаты – справа.</p>
          {hasShortcut && <p>С клавиатуры этот экран открывает {shortcut()}.</p>}
        </HelpPopover>
      </header>
      <section className="services-partner" aria-label="Партнёр">
        <ServicesHeaderArt />
        <p className="services-kicker">Партнёрская программа</p>
        <Button icon="ingot" onClick={() => onOpen('partner')}>
          Партнёр
        </Button>
        <p>{PARTNER_OFFER}</p>
      </section>
      <ul className="services-list over-sky" aria-label="Все сервисы">
        {servicesList(withRelay).map(({ id, title, icon, lead }) => (
          <li key={id}>
            <Row
              leading={<Icon name={icon} size={20} />}
              title={<b>{title}</b>}
              detail={id === 'map' && isPlaceShown ? 'Ваше место сейчас видно.' : lead}
              onClick={() => onOpen(id)}
            />
          </li>
        ))}
      </ul>
    </div>
  )
}
