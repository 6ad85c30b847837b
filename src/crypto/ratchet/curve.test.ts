import { ed25519, x25519 } from '@noble/curves/ed25519.js'
import { expect, test } from 'vitest'
import { Curve } from './curve'

const { Fp } = ed25519.Point

/** What an XEdDSA signature is to Ed25519: the key converted, its sign taken from the signature's last bit. */
function signedByEdwardsKey(publicKey: Uint8Array, message: Uint8Array, signature: Uint8Array): boolean {
  const u = Fp.fromBytes(publicKey.slice(1))
  const edwardsKey = Fp.toBytes(Fp.div(Fp.sub(u, 1n), Fp.add(u, 1n)))
  const plain = Uint8Array.from(signature)
  edwardsKey[31]! |= plain[63]! & 0x80
  plain[63]! &= 0x7f
  return ed25519.verify(plain, message, edwardsKey)
}

test('keys, agreements and signatures are those of another implementation', async () => {
  const message = new TextEncoder().encode('signed')
  for (let round = 0; round < 10; round++) {
    const [ours, theirs] = [await Curve.generateKeyPair(), await Curve.generateKeyPair()]
    expect(ours.pubKey).toEqual(Uint8Array.of(5, ...x25519.getPublicKey(ours.privKey)))
    const shared = x25519.getSharedSecret(theirs.privKey, ours.pubKey.slice(1))
    expect(await Curve.ECDHE(theirs.pubKey, ours.privKey)).toEqual(shared)

    const signature = await Curve.Ed25519Sign(ours.privKey, message)
    expect(signedByEdwardsKey(ours.pubKey, message, signature)).toBe(true)
    await Curve.verifySignature(ours.pubKey, message, signature)
    signature[40]! ^= 1
    await expect(Curve.verifySignature(ours.pubKey, message, signature)).rejects.toThrow('Invalid signature')
  }
})

test('a private key is clamped, and malformed keys are refused', async () => {
  const { privKey, pubKey } = await Curve.createKeyPair(new Uint8Array(32).fill(0xff, 0, 31))
  expect([privKey[0], privKey[31]]).toEqual([0xf8, 0x40])
  const zeroPoint = Uint8Array.of(5, ...new Uint8Array(32))
  await expect(Curve.ECDHE(zeroPoint, privKey)).rejects.toThrow('produced an all-zero shared secret')
  await expect(Curve.ECDHE(pubKey.slice(1), privKey)).rejects.toThrow('Invalid public key')
  await expect(Curve.createKeyPair(new Uint8Array(31))).rejects.toThrow('Invalid private key')
})
