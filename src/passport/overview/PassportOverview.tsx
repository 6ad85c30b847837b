import { type ReactNode, useState } from 'react'
import { Button } from '@/look/controls/Button'
import type { StageFlight } from '@/look/stage/flights'
import { PlanetStage } from '@/look/stage/PlanetStage'
import { Diagnostics } from '@/passport/overview/Diagnostics'
import { UpdateActions } from '@/passport/overview/UpdateActions'
import type { ConnectionStatus } from '@/settings/status/connectionStatus'
import { useUpdateCountdownHost } from '@/settings/status/installCountdown'
import { useConnectionStatus } from '@/settings/status/statusStore'
import { statusShowsUpdate, statusTitle } from '@/settings/status/statusTexts'
import './overview.css'

const FLIGHTS = {
  ok: 'steady',
  offline: 'offline',
  connecting: 'connecting',
  human: 'attention',
  update: 'update-available',
} as const

function flightOf({ state, network, update }: ConnectionStatus): StageFlight {
  if (network === 'not-connected') return 'guest'
  return state === 'update' && update ? `update-${update.phase}` : FLIGHTS[state]
}

function statusLabel(status: ConnectionStatus): string {
  const { state, update } = status
  const version = state === 'update' && update?.phase === 'available' && update.version
  return version ? `${statusTitle(status)} · ${version}` : statusTitle(status)
}

interface PassportOverviewProps {
  canReconnect?: boolean
  /** Who the user is. */
  children: ReactNode
}

/** How the program is doing, beside whose it is. */
export function PassportOverview({ canReconnect = true, children }: PassportOverviewProps) {
  useUpdateCountdownHost()
  const status = useConnectionStatus()
  const [open, setOpen] = useState(false)
  const update = statusShowsUpdate(status) ? status.update : null
  const label = statusLabel(status)
  return (
    <>
      <div className="passport-overview">
        <div className="passport-observatory" data-state={status.state} data-network={status.network}>
          <PlanetStage
            flight={flightOf(status)}
            downloadPercent={update?.phase === 'downloading' ? update.percent : 0}
          />
          <Button className="passport-status" aria-expanded={open} onClick={() => setOpen(!open)}>
            <i className="passport-signal" />
            {label}
          </Button>
          <UpdateActions status={status} canReconnect={canReconnect} />
        </div>
        {children}
      </div>
      <Diagnostics open={open} status={status} label={label} />
    </>
  )
}
