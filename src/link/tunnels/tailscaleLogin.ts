export const TAILSCALE_LOGIN_HOST = 'login.tailscale.com'

const MAX_SEARCHED = 8000
const ADDRESS = new RegExp(`https://${TAILSCALE_LOGIN_HOST.replaceAll('.', String.raw`\.`)}/[^\\s"'<>]{1,300}`, 'i')

/** The page where Tailscale lets this computer in, as its own output names it. No other address is ever opened. */
export function pickTailscaleLoginUrl(text: string): string | null {
  const found = ADDRESS.exec(text.slice(0, MAX_SEARCHED))?.[0]
  const path = found && URL.canParse(found) ? new URL(found).pathname : ''
  return /^\/a\/[A-Za-z0-9]+$/.test(path) ? `https://${TAILSCALE_LOGIN_HOST}${path}` : null
}
