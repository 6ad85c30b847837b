import { useSettings } from '@/core/settings/settingsStore'
import { withoutEnd } from '@/core/withoutEnd'

/** The base of every request to the relay; nothing when the setting names none. Only this device is asked without TLS. */
export function normalizeRelayUrl(text: string): string | null {
  const address = withoutEnd(text.trim(), '/')
  return /^https:\/\/[^\s/]/.test(address) || /^http:\/\/(?:127\.0\.0\.1|localhost)(?::\d+)?(?:\/|$)/.test(address)
    ? address
    : null
}

/** The relay that is set; empty without one. */
export const relayNow = (): string => normalizeRelayUrl(useSettings.getState().passportRelayUrl) ?? ''

export const relayConfigured = (text: string): boolean => normalizeRelayUrl(text) !== null

export const useRelayConfigured = (): boolean =>
  useSettings(({ passportRelayUrl }) => relayConfigured(passportRelayUrl))
