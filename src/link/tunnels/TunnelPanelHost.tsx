import { useCallback, useEffect, useState } from 'react'
import { reportLocalError } from '@/core/log/errorJournal'
import { platformBridge } from '@/core/platform/bridgeTypes'
import { requestGeneration } from '@/core/requestGeneration'
import { withTimeout } from '@/core/withTimeout'
import {
  parseTunnelStates,
  SSH_STATE_NOTES,
  TAILSCALE_STATE_NOTES,
  type TunnelService,
  tunnelStartFault,
  type TunnelView,
  UNREAD_TUNNELS,
} from '@/link/tunnels/serviceStates'
import { pickTailscaleLoginUrl } from '@/link/tunnels/tailscaleLogin'
import { TunnelPlateView } from '@/link/tunnels/TunnelPlateView'

const SHELL_ANSWERS_MS = 10_000

async function readTunnels(): Promise<{ found: TunnelView; failed?: boolean }> {
  const bridge = platformBridge()
  if (!bridge?.linkTunnels) return { found: UNREAD_TUNNELS }
  try {
    return { found: parseTunnelStates(await withTimeout(bridge.linkTunnels(), SHELL_ANSWERS_MS, 'no answer')) }
  } catch {
    return { found: UNREAD_TUNNELS, failed: true }
  }
}

/** Starts this computer's SSH service and Tailscale through the desktop shell. */
export function TunnelPanelHost() {
  const [view, setView] = useState<TunnelView | null>(null)
  /** What a start named, until Tailscale runs. */
  const [loginUrl, setLoginUrl] = useState<string | null>(null)
  const [fault, setFault] = useState<string | null>(null)
  const [starting, setStarting] = useState(false)
  const [requests] = useState(requestGeneration)

  const refresh = useCallback(() => {
    const isCurrent = requests.begin()
    return readTunnels().then(({ found, failed }) => {
      if (!isCurrent()) return
      if (failed) reportLocalError('link', 'sync')
      setView(found)
      if (found.tailscale === 'running') setLoginUrl(null)
      else if (found.loginUrl) setLoginUrl(found.loginUrl)
    })
  }, [requests])

  useEffect(() => {
    void refresh()
    return requests.retire
  }, [refresh, requests])

  const start = async (service: TunnelService) => {
    const bridge = platformBridge()
    if (!bridge?.linkTunnelStart || starting) return
    setStarting(true)
    setFault(null)
    const isCurrent = requests.begin()
    let problem: string | null
    try {
      const { text, error, code } = await bridge.linkTunnelStart(service)
      if (!isCurrent()) return
      const named = pickTailscaleLoginUrl(`${text}\n${error}`)
      if (named) setLoginUrl(named)
      problem = tunnelStartFault(service, text, error, code)
    } catch {
      if (!isCurrent()) return
      problem = service === 'ssh' ? SSH_STATE_NOTES.unavailable : TAILSCALE_STATE_NOTES.unavailable
    }
    if (problem) reportLocalError('link', 'start')
    setFault(problem)
    setStarting(false)
    await refresh()
  }

  const open = async (url: string) => {
    const bridge = platformBridge()
    if (!bridge?.linkTunnelOpen) return
    const opened = await bridge.linkTunnelOpen(url).catch(() => false)
    if (!opened) setFault('Страница входа не открылась.')
  }

  return (
    <TunnelPlateView
      view={view}
      busy={starting}
      loginUrl={view?.loginUrl ?? loginUrl}
      fault={fault}
      onStart={(service) => void start(service)}
      onOpen={(url) => void open(url)}
    />
  )
}
