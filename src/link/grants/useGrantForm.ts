/*
 * Holds the state of the form that gives and takes back access, and draws it again when grants
 * change or end. A search fills the list of monitors; the chosen monitor and the readiness are
 * derived from that list at each drawing. Any new choice withdraws the consent, and submitting
 * needs both readiness and consent before it writes a grant. Giving and taking back both report
 * through the same result.
 */
import { useEffect, useReducer, useState } from 'react'
import { requestGeneration } from '@/core/requestGeneration'
import { useSession } from '@/core/session/sessionStore'
import type { TrustedMode } from '@/link/frames/packetBodies'
import { grantTime } from '@/link/grants/grantTexts'
import { findGrantMonitors, type GrantMonitor } from '@/link/grants/monitorSearch'
import {
  getActiveGrants,
  grantTrustedAccess,
  revokeTrustedAccess,
  subscribeTrustedAccess,
} from '@/link/grants/trustedGrants'
import { isLinkAccount } from '@/link/hub/isLinkAccount'
import { stopEntries } from '@/link/session/stoppedEntries'

const HOUR_MS = 3_600_000

/** Draws anew whenever the grants changed, also because one's time is over. */
function useGrantChanges(owner: string, deviceId: string): void {
  const [change, noteChange] = useReducer((count: number) => count + 1, 0)
  useEffect(() => subscribeTrustedAccess(noteChange), [])
  useEffect(() => {
    const ends = getActiveGrants(owner, deviceId).map(({ expiresAt }) => expiresAt)
    if (!ends.length) return undefined
    // Browsers keep the delay in 32 bits, and a longer one fires at once. 30 days are
    // 2,592,000,000 ms, over the limit of 2,147,483,647, so the timer wakes early, raises the
    // count and is set again for the rest. The extra 10 ms land after the end, and the floor of
    // 100 ms prevents a tight loop.
    const timer = setTimeout(noteChange, Math.min(2 ** 31 - 1, Math.max(100, Math.min(...ends) + 10 - Date.now())))
    return () => clearTimeout(timer)
  }, [owner, deviceId, change])
}

/** The form that opens one monitor of this computer to a contact. */
export function useGrantForm(owner: string, deviceId: string) {
  useGrantChanges(owner, deviceId)
  const online = useSession(({ conn }) => conn === 'online')
  const [helper, setHelper] = useState('')
  const [monitorId, setMonitorId] = useState('')
  const [mode, setMode] = useState<TrustedMode>('view')
  const [hours, setHours] = useState(1)
  const [consent, setConsent] = useState(false)
  /** None while they are searched. */
  const [monitors, setMonitors] = useState<readonly GrantMonitor[] | null>(null)
  const [result, setResult] = useState<{ ok: boolean; text: string } | null>(null)
  // Passed as an initializer, so one counter of searches lives as long as the component.
  const [searches] = useState(requestGeneration)
  const [search, searchAgain] = useReducer((count: number) => count + 1, 0)

  useEffect(() => {
    const isLatest = searches.begin()
    const take = (found: readonly GrantMonitor[]) => {
      // An answer may come after a newer search began or after the account changed; it mustn't
      // fill the list then.
      if (isLatest() && isLinkAccount(owner)) setMonitors(found)
    }
    // A failed search becomes an empty list, because null would look like a search still going on.
    findGrantMonitors().then(take, () => take([]))
    return searches.retire
  }, [owner, deviceId, searches, search])

  // Looked up anew each time: a monitor that is missing from the new list is no longer chosen.
  const monitor = monitors?.find(({ id }) => id === monitorId)
  const ready = Boolean(helper && monitor && online && (mode === 'view' || monitor.canControl))

  /** What was agreed to is something else now. */
  const change = (apply: () => void) => {
    apply()
    setConsent(false)
    setResult(null)
  }

  return {
    online,
    helper,
    monitor,
    monitors,
    mode,
    hours,
    consent,
    setConsent,
    result,
    ready,
    chooseHelper: (jid: string) => change(() => setHelper(jid)),
    chooseMonitor: (id: string) =>
      change(() => {
        setMonitorId(id)
        // Control can't stay chosen for a monitor on which no click can be placed.
        if (!monitors?.find((one) => one.id === id)?.canControl) setMode('view')
      }),
    chooseMode: (chosen: TrustedMode) => change(() => setMode(chosen)),
    chooseHours: (chosen: number) => change(() => setHours(chosen)),
    searchMonitors: () => {
      setMonitors(null)
      setMonitorId('')
      setConsent(false)
      searchAgain()
    },

    submit: () => {
      if (!ready || !monitor || !consent || !isLinkAccount(owner)) return
      // Counted from the moment of submitting, not of choosing: 24 hours add 86,400,000 ms.
      const expiresAt = Date.now() + hours * HOUR_MS
      const { id: sourceId, displayId, name: sourceName } = monitor
      const given = { peer: helper, mode, expiresAt, sourceId, displayId, sourceName }
      const ok = grantTrustedAccess(owner, deviceId, given)
      if (ok) {
        stopEntries(helper, false) // this is the owner's newer word
        setConsent(false)
      }
      const text = ok
        ? `Доступ выдан до ${grantTime(expiresAt)}`
        : 'Не удалось выдать доступ. Проверьте устройства помощника.'
      setResult({ ok, text })
    },

    revoke: (peer: string) => {
      // Needs neither consent nor a connection, so access can be taken back while offline.
      if (!isLinkAccount(owner)) return
      const ok = revokeTrustedAccess(owner, deviceId, peer)
      const text = ok ? 'Доверенный доступ отозван' : 'Не удалось отозвать доступ. Попробуйте ещё раз.'
      setResult({ ok, text })
    },
  }
}
