/** Keeps the texts of messages, keys, passwords, tokens and addresses out of everything that is logged. */

const PRIVATE_ELEMENT = /<(body|secret|password|identityKey|preKeyPublic|signedPreKeyPublic)(?=[\s>])/gi
const PRIVATE_URL = /\b(?:https?|aesgcm|blob):\/\/[^\s<>"']+/gi
const OWN_CODE = /^\/(assets\/[\w.-]+\.js(?::\d+){0,2}\)?)$/
const HEX_KEY = /\b[0-9a-f]{64,}\b/gi
/** Bot tokens, also with letters right before them, as in a path. */
const BOT_TOKEN = /(?<!\d)\d{8,}:[\w-]{30,}/g
const SECRET_ASSIGNMENT =
  /("?(?:passwordPlain|passwordEnc|password|pass|token|secret|privKey|keyMaterialB64|keyB64)"?\s*[:=]\s*)(?:"(?:\\.|[^"\\])*"|'(?:\\.|[^'\\])*'|[^\s,;}]+)/gi

/** Keys whose values never reach the log, whatever they hold. */
const LOG_SENSITIVE_KEYS =
  /^(?:body|bodyB64|keyBody|plaintext|text|content|caption|replyToBody|payload|head|tail|xml|xmlStr|sdp|candidates?|password.*|pass|pwd|ufrag|token|secret|credential|authorization|privKey|privateKey|pubKey|identityKeyPair|key|keyB64|keyAndTag|keyMaterialB64|snapshot|name|filename|label|.*url|aesgcm|https)$/is

const REDACTED = '[redacted]'

/** Goes through the text once, however many tags it has. What is never closed is private to the end. */
function redactElements(text: string): string {
  let redacted = ''
  let done = 0
  for (;;) {
    PRIVATE_ELEMENT.lastIndex = done
    const opening = PRIVATE_ELEMENT.exec(text)
    if (!opening) return redacted + text.slice(done)
    const name = opening[1]!
    const closing = new RegExp(`</${name}\\s*>`, 'gi')
    closing.lastIndex = PRIVATE_ELEMENT.lastIndex
    redacted += `${text.slice(done, opening.index)}<${name}>${REDACTED}</${name}>`
    if (!closing.test(text)) return redacted
    done = closing.lastIndex
  }
}

/** Where in the program something failed; all that a stack says. Elsewhere a file's name may be a person's or a token. */
function placeInProgram(url: string): string | undefined {
  const origin = globalThis.location?.origin
  return origin && url.startsWith(`${origin}/`) ? OWN_CODE.exec(url.slice(origin.length))?.[1] : undefined
}

export function redactLogText(text: string): string {
  return redactElements(text)
    .replace(PRIVATE_URL, (url) => placeInProgram(url) ?? '[private URL]')
    .replace(HEX_KEY, '[redacted key]')
    .replace(BOT_TOKEN, '[redacted token]')
    .replace(SECRET_ASSIGNMENT, `$1${REDACTED}`)
}

const isErrorName = (key: string, value: unknown) =>
  key === 'name' && typeof value === 'string' && /^[a-z]*Error$/i.test(value)

/** Redacts plain data, as `serializeLogData` makes it. */
export function redactLogData(value: unknown): unknown {
  if (typeof value === 'string') return redactLogText(value)
  if (Array.isArray(value)) return value.map(redactLogData)
  if (!value || typeof value !== 'object') return value
  const redacted = Object.entries(value).map(([key, member]: [string, unknown]) => [
    key,
    // The key decides first: a stanza's text under "xml" is never scanned.
    LOG_SENSITIVE_KEYS.test(key) && !isErrorName(key, member) ? REDACTED : redactLogData(member),
  ])
  return Object.fromEntries(redacted)
}
