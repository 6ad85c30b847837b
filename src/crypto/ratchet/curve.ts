import { fromBase64, type Bytes } from '@/core/bytes'
import { gunzipBytes } from '@/core/gzip'
// Inline, so that the library is there wherever the worker runs and needs no request of its own.
import libraryUrl from '../../../.build/curve25519.wasm.gz?url&inline'

/** A public key is the byte 5 and 32 key bytes; a private key is 32 clamped bytes. */
export interface KeyPair {
  pubKey: Bytes
  privKey: Bytes
}

export const KEY_TYPE = 5

interface CurveLibrary {
  memory: WebAssembly.Memory
  _initialize(): void
  malloc(size: number): number
  free(pointer: number): void
  /** These three answer 0 when they succeed. */
  curve25519_donna(out: number, privateKey: number, point: number): number
  xed25519_sign(out: number, privateKey: number, message: number, length: number, random: number): number
  curve25519_verify(signature: number, publicKey: number, message: number, length: number): number
}

const library = loadLibrary()

async function loadLibrary(): Promise<CurveLibrary> {
  const code = await gunzipBytes(fromBase64(libraryUrl.slice(libraryUrl.indexOf(',') + 1)))
  const { instance } = await WebAssembly.instantiate(code)
  const exports = instance.exports as unknown as CurveLibrary
  exports._initialize()
  return exports
}

/**
 * Runs a library function on copies of the inputs and answers its output, or nothing when it reports an error.
 * The memory is wiped afterwards, since private keys pass through it.
 */
async function call(
  outputLength: number,
  inputs: Uint8Array[],
  run: (library: CurveLibrary, output: number, ...pointers: number[]) => number,
): Promise<Bytes | undefined> {
  const lib = await library
  const size = inputs.reduce((sum, input) => sum + input.length, outputLength)
  const output = lib.malloc(size)
  try {
    const memory = new Uint8Array(lib.memory.buffer)
    let end = output + outputLength
    const pointers = inputs.map((input) => {
      memory.set(input, end)
      end += input.length
      return end - input.length
    })
    if (run(lib, output, ...pointers) !== 0) return undefined
    return new Uint8Array(lib.memory.buffer).slice(output, output + outputLength)
  } finally {
    new Uint8Array(lib.memory.buffer, output, size).fill(0)
    lib.free(output)
  }
}

function checkPrivateKey(key: Uint8Array): void {
  if (key.length !== 32) throw new Error('Invalid private key')
}

function checkPublicKey(key: Uint8Array): void {
  if (key.length !== 33 || key[0] !== KEY_TYPE) throw new Error('Invalid public key')
}

const BASE_POINT = new Uint8Array(32)
BASE_POINT[0] = 9

export const Curve = {
  generateKeyPair: (): Promise<KeyPair> => Curve.createKeyPair(crypto.getRandomValues(new Uint8Array(32))),

  async createKeyPair(privateKey: Uint8Array): Promise<KeyPair> {
    checkPrivateKey(privateKey)
    const privKey = Uint8Array.from(privateKey)
    privKey[0]! &= 248
    privKey[31] = (privKey[31]! & 127) | 64
    const point = await call(32, [privKey, BASE_POINT], (lib, out, key, base) => lib.curve25519_donna(out, key!, base!))
    if (!point) throw new Error('curve25519_donna (key generation) failed')
    const pubKey = new Uint8Array(33)
    pubKey[0] = KEY_TYPE
    pubKey.set(point, 1)
    return { pubKey, privKey }
  },

  /** The secret shared by the two keys' owners, 32 bytes. */
  async ECDHE(publicKey: Uint8Array, privateKey: Uint8Array): Promise<Bytes> {
    checkPublicKey(publicKey)
    checkPrivateKey(privateKey)
    const secret = await call(32, [privateKey, publicKey.subarray(1)], (lib, out, key, point) =>
      lib.curve25519_donna(out, key!, point!),
    )
    if (!secret) throw new Error('curve25519_donna (ECDH) failed')
    if (secret.every((byte) => byte === 0)) throw new Error('Invalid public key: produced an all-zero shared secret')
    return secret
  },

  async Ed25519Sign(privateKey: Uint8Array, message: Uint8Array): Promise<Bytes> {
    checkPrivateKey(privateKey)
    const random = crypto.getRandomValues(new Uint8Array(64))
    const signature = await call(64, [privateKey, message, random], (lib, out, key, text, noise) =>
      lib.xed25519_sign(out, key!, text!, message.length, noise!),
    )
    if (!signature) throw new Error('xed25519_sign failed')
    return signature
  },

  async verifySignature(publicKey: Uint8Array, message: Uint8Array, signature: Uint8Array): Promise<void> {
    checkPublicKey(publicKey)
    const verified =
      signature.length === 64 &&
      (await call(0, [signature, publicKey.subarray(1), message], (lib, _out, sig, key, text) =>
        lib.curve25519_verify(sig!, key!, text!, message.length),
      ))
    if (!verified) throw new Error('Invalid signature')
  },
}
