import { detectPlatform } from '@/core/platform/detect'

const KEY = 'tremzorchat-xmpp-resource'

const isWebPage = () => detectPlatform() === 'web'

/** Each browser tab counts as an installation of its own. */
function tailStorage(): Storage | undefined {
  try {
    return isWebPage() ? sessionStorage : localStorage
  } catch {
    return undefined
  }
}

function newTail(): string {
  const digits = crypto.getRandomValues(new Uint32Array(2)).reduce((text, part) => text + part.toString(36), '')
  return digits.slice(-6).padEnd(6, 'x')
}

function storedTail(): string {
  const storage = tailStorage()
  try {
    const stored = storage?.getItem(KEY) ?? ''
    if (/^[a-z0-9]{6}$/.test(stored)) return stored
    const tail = newTail()
    storage?.setItem(KEY, tail)
    return tail
  } catch {
    return newTail()
  }
}

/** The resource of a new client: one installation keeps one across sessions. */
export function xmppResourceName(): string {
  return `tremzorchat.${isWebPage() ? 'web.' : ''}${storedTail()}`
}

/** The next client gets another resource, since someone else uses this one. */
export function forgetXmppResource(): void {
  try {
    tailStorage()?.removeItem(KEY)
  } catch {
    // without storage every client draws a new one anyway
  }
}
