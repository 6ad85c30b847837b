import type { SaslLogin, SaslMechanism } from '@/xmpp/client/saslNegotiation'

export const plain = {
  name: 'PLAIN',
  create: (): SaslMechanism => ({
    clientFirst: true,
    challenge: () => {},
    response: ({ username, password }) => `\0${username ?? ''}\0${password ?? ''}`,
  }),
}

export const anonymous = {
  name: 'ANONYMOUS',
  create: (): SaslMechanism => ({ clientFirst: true, challenge: () => {}, response: () => '' }),
}

const utf8 = new TextEncoder()
const toBase64 = (bytes: ArrayBuffer | Uint8Array) => btoa(String.fromCharCode(...new Uint8Array(bytes)))

async function hmac(key: ArrayBuffer, text: string): Promise<ArrayBuffer> {
  const signer = await crypto.subtle.importKey('raw', key, { name: 'HMAC', hash: 'SHA-1' }, false, ['sign'])
  return crypto.subtle.sign('HMAC', signer, utf8.encode(text))
}

async function saltedPassword(password: string, saltBase64: string, iterations: number): Promise<ArrayBuffer> {
  const salt = Uint8Array.from(atob(saltBase64), (c) => c.charCodeAt(0))
  const key = await crypto.subtle.importKey('raw', utf8.encode(password.normalize('NFKC')), 'PBKDF2', false, [
    'deriveBits',
  ])
  return crypto.subtle.deriveBits({ name: 'PBKDF2', hash: 'SHA-1', salt, iterations }, key, 160)
}

/** Proves the password without sending it (RFC 5802). */
function createScramSha1(nonce = toBase64(crypto.getRandomValues(new Uint8Array(18)))): SaslMechanism {
  let clientFirst = ''
  let challenge: string | undefined
  let serverSignature: string | undefined

  function open({ username }: SaslLogin): string {
    const name = (username ?? '').replaceAll('=', '=3D').replaceAll(',', '=2C')
    clientFirst = `n=${name},r=${nonce}`
    return `n,,${clientFirst}`
  }

  async function prove({ password }: SaslLogin, serverFirst: string): Promise<string> {
    const fields = new Map(serverFirst.split(',').map((field) => [field[0], field.slice(2)]))
    const fullNonce = fields.get('r') ?? ''
    if (!fullNonce.startsWith(nonce) || fullNonce === nonce) throw new Error('SCRAM: foreign nonce')
    const salted = await saltedPassword(password ?? '', fields.get('s') ?? '', Number(fields.get('i')))
    const withoutProof = `c=biws,r=${fullNonce}`
    const exchange = `${clientFirst},${serverFirst},${withoutProof}`
    const clientKey = await hmac(salted, 'Client Key')
    const signature = new Uint8Array(await hmac(await crypto.subtle.digest('SHA-1', clientKey), exchange))
    serverSignature = toBase64(await hmac(await hmac(salted, 'Server Key'), exchange))
    const proof = new Uint8Array(clientKey).map((byte, i) => byte ^ signature[i]!)
    return `${withoutProof},p=${toBase64(proof)}`
  }

  function checkServer(text: string): void {
    if (!serverSignature || text !== `v=${serverSignature}`)
      throw new Error('SCRAM: the server does not know the password')
    verified = true
  }
  let verified = false

  return {
    clientFirst: true,
    challenge(text) {
      challenge = text
    },
    async response(login) {
      if (challenge === undefined) return open(login)
      if (!serverSignature) return prove(login, challenge)
      checkServer(challenge) // some servers send their proof in one more challenge
      return ''
    },
    finish(text) {
      if (!verified) checkServer(text)
    },
  }
}

export const scramSha1 = { name: 'SCRAM-SHA-1', create: () => createScramSha1() }
