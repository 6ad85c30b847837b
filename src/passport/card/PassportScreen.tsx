import { SpaceHeadForm } from '@/cabinui/SpaceHeadForm'
import { Button } from '@/look/controls/Button'
import { Card } from '@/look/controls/Card'
import { BotServices } from '@/passport/card/BotServices'
import { IdentityCard } from '@/passport/card/IdentityCard'
import { QualityNote } from '@/passport/card/QualityNote'
import { TelegramBinding } from '@/passport/card/TelegramBinding'
import { PassportOverview } from '@/passport/overview/PassportOverview'
import { AssistantLauncher } from '@/passport/ports'
import { LogoutButton } from '@/settings/sections/LogoutButton'

interface PassportScreenProps {
  displayName: string
  domain: string
  /** Bare; empty for a guest. */
  jid: string
  /** How a guest leaves. Whoever has an account signs out. */
  onLogout?: () => void
  /** A guest has no settings. */
  onSettings?: () => void
}

/** The user's own page: who he is here, how the program is doing, and what the space's bots know of him. */
export const PassportScreen = ({ displayName, domain, jid, onLogout, onSettings }: PassportScreenProps) => (
  <section className="passport" aria-label="Паспорт">
    <header className="passport-line">
      <small className="passport-kicker">TREMZOR · ПАСПОРТ</small>
      <AssistantLauncher variant="hero" />
    </header>
    <PassportOverview canReconnect={jid !== ''}>
      <Card>
        <IdentityCard displayName={displayName} domain={domain} jid={jid} />
      </Card>
    </PassportOverview>
    <Card>
      <TelegramBinding>
        <Button icon="settings-gear" disabled={!onSettings} onClick={onSettings}>
          Параметры
        </Button>
        {onLogout ? (
          <Button icon="power" onClick={onLogout}>
            Выйти
          </Button>
        ) : (
          <LogoutButton />
        )}
      </TelegramBinding>
      <SpaceHeadForm />
      <BotServices />
      <QualityNote />
    </Card>
  </section>
)
