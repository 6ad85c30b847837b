import { afterEach, expect, test, vi } from 'vitest'
import { toBase64 } from '@/core/bytes'
import { sealOmemoPayload } from '@/crypto/payload/omemoPayload'
import { testDevice } from '@/crypto/testing/workerDevice'
import { testBrowser } from '@/crypto/testing/browser'

const ACCOUNT = 'anna@example.test'
const LOCAL_KEY = `tremzorchat-omemo:${ACCOUNT}`

afterEach(() => {
  vi.unstubAllGlobals()
  vi.useRealTimers()
})

test('keys survive a reload and are sealed at rest; a second tab gets none', async () => {
  const browser = testBrowser()
  const page = await browser.openPage()
  await page.workerEnsureIdentity('Anna@Example.test/phone')
  const keys = await page.workerGetFingerprint(ACCOUNT)
  expect(browser.local.get(LOCAL_KEY)).toMatch(/"seq":\d/)
  expect(browser.local.get(LOCAL_KEY)).not.toContain('privKey')

  const secondTab = await browser.openPage({ secondTab: true })
  await expect(secondTab.workerGetFingerprint(ACCOUNT)).rejects.toThrow('OMEMO_BROWSER_ACCOUNT_IN_USE')
  await page.resetWorker() // as on logout
  expect(await secondTab.workerGetFingerprint(ACCOUNT)).toEqual(keys)
  expect(await (await browser.openPage()).workerGetFingerprint(ACCOUNT)).toEqual(keys)
})

test('publishing the keys again saves them only when a one-time key had to be made', async () => {
  const page = await testBrowser().openPage()
  const { deviceId, identityKeyB64, preKeys, ...keys } = await page.workerGetPublicBundle(ACCOUNT)
  const save = vi.spyOn(localStorage, 'setItem')
  await page.workerGetPublicBundle(ACCOUNT)
  expect(save).not.toHaveBeenCalled()

  const boris = await testDevice('boris@example.test')
  const bundle = {
    identityKey: identityKeyB64,
    signedPreKey: {
      keyId: keys.signedPreKeyId,
      publicKey: keys.signedPreKeyPubB64,
      signature: keys.signedPreKeySigB64,
    },
    preKey: { keyId: preKeys[0]!.id, publicKey: preKeys[0]!.pubB64 },
  }
  await boris.ask({ op: 'processPreKey', jid: ACCOUNT, deviceId, bundle, refresh: false })
  const { body } = await boris.ask({ op: 'encryptKey', jid: ACCOUNT, deviceId, keyB64: btoa('key') })
  await page.workerDecryptKey(ACCOUNT, boris.jid, boris.deviceId, body, true)
  save.mockClear()
  await page.workerGetPublicBundle(ACCOUNT)
  expect(save).toHaveBeenCalledOnce()
})

test('one batch wraps a key for many devices and saves once, also when one of them fails', async () => {
  const browser = testBrowser()
  const page = await browser.openPage()
  const { deviceId } = await page.workerEnsureIdentity(ACCOUNT)
  const devices = [await testDevice('boris@example.test'), await testDevice('clara@example.test')]
  for (const device of devices)
    await page.workerProcessPreKey(ACCOUNT, device.jid, device.deviceId, await device.bundle(0))
  browser.worker.asked = []

  const save = vi.spyOn(localStorage, 'setItem')
  const messages = await page.workerBatch(ACCOUNT, async (keys) => {
    await expect(keys.encryptKey('nobody@example.test', 1, btoa('key'))).rejects.toThrow('no record for')
    const wrapped = []
    for (const { jid, deviceId } of devices) wrapped.push(await keys.encryptKey(jid, deviceId, btoa('key')))
    await keys.cachePayloadKey('v2:1', btoa('key'))
    expect(save).not.toHaveBeenCalled()
    return wrapped
  })
  expect(save).toHaveBeenCalledOnce()
  expect(browser.worker.asked).toEqual([
    'encryptKey',
    'encryptKey',
    'encryptKey',
    'putCachedPayloadKey',
    'dumpSnapshot',
  ])

  const reloaded = await browser.openPage()
  expect(await reloaded.workerGetCachedPayloadKey(ACCOUNT, 'v2:1')).toEqual({ keyB64: btoa('key') })
  for (const [at, device] of devices.entries()) {
    const { body: bodyB64, prekey } = messages[at]!
    const keyB64 = await device.ask({ op: 'decryptKey', jid: ACCOUNT, deviceId, bodyB64, prekey })
    expect(keyB64).toBe(btoa('key'))
  }
})

test('changes that wait for the worker are saved together; each fails on its own', async () => {
  const browser = testBrowser()
  const page = await browser.openPage()
  await page.workerEnsureIdentity(ACCOUNT)
  const save = vi.spyOn(localStorage, 'setItem')
  const cache = (hash: string) => page.workerCachePayloadKey(ACCOUNT, hash, hash)
  const results = await Promise.allSettled([
    cache('1'),
    cache('2'),
    page.workerEncryptKey(ACCOUNT, 'nobody@example.test', 1, ''),
    cache('3'),
  ])
  expect(results.map(({ status }) => status)).toEqual(['fulfilled', 'fulfilled', 'rejected', 'fulfilled'])
  expect(save).toHaveBeenCalledOnce()
  await cache('4')
  const reloaded = await browser.openPage()
  for (const hash of ['1', '2', '3', '4'])
    expect(await reloaded.workerGetCachedPayloadKey(ACCOUNT, hash)).toEqual({ keyB64: hash })
})

test('what passes often is saved with whatever else changes, or within a minute', async () => {
  const page = await testBrowser().openPage()
  const [device, boris] = [await page.workerGetPublicBundle(ACCOUNT), await testDevice('boris@example.test')]
  const { deviceId, identityKeyB64: identityKey, signedPreKeyId: keyId } = device
  const signedPreKey = { keyId, publicKey: device.signedPreKeyPubB64, signature: device.signedPreKeySigB64 }
  const to = { jid: ACCOUNT, deviceId }
  await boris.ask({ op: 'processPreKey', ...to, bundle: { identityKey, signedPreKey }, refresh: false })
  const { keyAndTag, iv, payload } = await sealOmemoPayload('Я тут')
  const sealed = { ivB64: toBase64(iv), payloadB64: toBase64(payload), passing: true }
  const hear = async () => {
    const { body, prekey } = await boris.ask({ op: 'encryptKey', ...to, keyB64: toBase64(keyAndTag), passing: 'often' })
    const heard = await page.workerDecryptOften(ACCOUNT, boris.jid, boris.deviceId, body, prekey, sealed)
    expect(heard.text).toBe('Я тут')
  }

  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const save = vi.spyOn(localStorage, 'setItem')
  for (let place = 0; place < 3; place++) await hear()
  expect(save).not.toHaveBeenCalled()
  await page.workerCachePayloadKey(ACCOUNT, '1', btoa('key'))
  expect(save).toHaveBeenCalledOnce()
  await vi.advanceTimersByTimeAsync(60_000)
  expect(save).toHaveBeenCalledOnce()
  await hear()
  await vi.advanceTimersByTimeAsync(60_000)
  await vi.waitFor(() => expect(save).toHaveBeenCalledTimes(2))
})

test('a worker that does not answer is replaced, and the new one gets the stored keys', async () => {
  const browser = testBrowser()
  const page = await browser.openPage()
  await page.workerEnsureIdentity(ACCOUNT)
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  browser.worker.ignored = ['ping']
  const alive = page.workerPing()
  const queued = page.workerHasSession(ACCOUNT, 'boris@example.test', 1)
  const refused = expect(queued).rejects.toThrow('OMEMO worker operation was cancelled')
  await vi.waitFor(() => expect(browser.worker.asked.at(-1)).toBe('ping'))
  vi.advanceTimersByTime(5000)
  expect(await alive).toBe(false)
  await refused
  expect(page.isWorkerDead()).toBe(true)
  expect(await page.workerGetFingerprint(ACCOUNT)).not.toBeNull()
})

test('what could not be saved is not used: the operation fails and the worker forgets it', async () => {
  let stored: Record<string, unknown> | null = null
  let refuses = false
  const browser = testBrowser({
    omemoLoad: () => Promise.resolve({ ok: true, snapshot: stored }),
    omemoSave: (_account, snapshot) => {
      if (!refuses) stored = structuredClone(snapshot)
      return Promise.resolve({ ok: !refuses })
    },
  })
  const boris = await testDevice('boris@example.test')
  const page = await browser.openPage()
  const { deviceId } = await page.workerEnsureIdentity(ACCOUNT)
  await page.workerProcessPreKey(ACCOUNT, boris.jid, boris.deviceId, await boris.bundle(0))
  const send = () => page.workerEncryptKey(ACCOUNT, boris.jid, boris.deviceId, btoa('key'))
  refuses = true
  await expect(send()).rejects.toThrow('OMEMO durable store is unavailable')
  expect(page.isWorkerDead()).toBe(true)
  refuses = false
  const { body: bodyB64, prekey } = await send()
  const opened = await boris.ask({ op: 'decryptKey', jid: ACCOUNT, deviceId, bodyB64, prekey })
  expect(opened).toBe(btoa('key'))
})
