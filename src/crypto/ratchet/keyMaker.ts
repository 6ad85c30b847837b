import type { Bytes } from '@/core/bytes'
import { Curve, type KeyPair } from './curve'

function checkKeyId(name: string, id: number): void {
  if (!Number.isInteger(id) || id < 0) throw new TypeError(`Invalid argument for ${name}: ${id}`)
}

export const KeyMaker = {
  generateIdentityKeyPair: (): Promise<KeyPair> => Curve.generateKeyPair(),

  /** 14 random bits; 0 is a valid answer. */
  generateRegistrationId: (): number => crypto.getRandomValues(new Uint16Array(1))[0]! & 0x3fff,

  /** Signed over the whole 33-byte public key, type byte included. */
  async generateSignedPreKey(
    identity: KeyPair,
    keyId: number,
  ): Promise<{ keyId: number; keyPair: KeyPair; signature: Bytes }> {
    if (identity.privKey.length !== 32 || identity.pubKey.length !== 33)
      throw new TypeError('Invalid argument for identityKeyPair')
    checkKeyId('signedKeyId', keyId)
    const keyPair = await Curve.generateKeyPair()
    return { keyId, keyPair, signature: await Curve.Ed25519Sign(identity.privKey, keyPair.pubKey) }
  },

  async generatePreKey(keyId: number): Promise<{ keyId: number; keyPair: KeyPair }> {
    checkKeyId('keyId', keyId)
    return { keyId, keyPair: await Curve.generateKeyPair() }
  },
}
