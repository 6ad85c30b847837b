import { TAILSCALE_LOGIN_HOST } from '@/link/tunnels/tailscaleLogin'
import type { TunnelService, TunnelView } from '@/link/tunnels/serviceStates'
import { Button } from '@/look/controls/Button'
import { HelpPopover } from '@/look/controls/HelpPopover'
import { Notice } from '@/look/controls/Notice'
import { SettingRow } from '@/look/controls/SettingRow'
import '@/link/link.css'
import './tunnels.css'

interface TunnelPlateViewProps {
  /** None while the computer is asked. */
  view: TunnelView | null
  busy: boolean
  loginUrl: string | null
  fault: string | null
  onStart: (service: TunnelService) => void
  onOpen: (url: string) => void
}

export const TunnelPlateView = ({ view, busy, loginUrl, fault, onStart, onOpen }: TunnelPlateViewProps) => (
  <div className="link-tunnels">
    <div className="link-line">
      <span>SSH и Tailscale этого компьютера.</span>
      <HelpPopover title="Что делают эти кнопки">
        <p>
          Кнопка SSH запускает уже поставленную службу. Файл настроек и способ входа остаются как есть. Нет службы – её
          ставят в компонентах Windows.
        </p>
        <p>
          Кнопка Tailscale включает программу и оставляет её работать после выхода из учётки. DNS и маршруты компьютера
          остаются своими.
        </p>
        <p>Страница входа открывается кнопкой «Открыть вход» и только на адрес {TAILSCALE_LOGIN_HOST}.</p>
        <p>Сеанс виден на этом компьютере. Кнопка «Остановить» его закрывает.</p>
      </HelpPopover>
    </div>
    <SettingRow title="SSH" hint={view?.sshNote ?? 'Проверяем SSH.'}>
      <Button small disabled={busy || !view?.sshCanStart} onClick={() => onStart('ssh')}>
        Прокинуть SSH
      </Button>
    </SettingRow>
    <SettingRow
      title="Tailscale"
      hint={
        <>
          {view?.tailscaleNote ?? 'Проверяем Tailscale.'}
          {loginUrl && <span className="link-address">{loginUrl}</span>}
        </>
      }
    >
      <Button small disabled={busy || !view?.tailscaleCanStart} onClick={() => onStart('tailscale')}>
        Прокинуть Tailscale
      </Button>
      {loginUrl && (
        <Button small disabled={busy} onClick={() => onOpen(loginUrl)}>
          Открыть вход
        </Button>
      )}
    </SettingRow>
    {fault && <Notice tone="error">{fault}</Notice>}
  </div>
)
