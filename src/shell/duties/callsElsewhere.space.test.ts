import { expect, onTestFinished, test } from 'vitest'
import { callStep } from '@/calls/lifecycle/callMessages'
import { NS } from '@/core/namespaces'
import { CONTROL_NS } from '@/core/protocol/controlPayload'
import type { TestDevice } from '@/shell/testing/device'
import { moveIn } from '@/shell/testing/family'
import { inTime, pass, simulate } from '@/shell/testing/simulation'
import { xml } from '@/xmpp/client/createXmppClient'

/** Longer than anybody calls. */
const OVER_MS = 100_000

/** Anna, who trusts all of Boris's devices. His new one and the others don't trust each other yet. */
async function family() {
  onTestFinished(simulate())
  const all = await moveIn({ anna1: 'phone', boris1: 'phone', boris2: 'desktop' })
  await all.confirmAll()
  const fresh = all.add('boris3', 'phone')
  await fresh.open()
  await pass(3000)
  const [anna, first, second] = all.devices as [TestDevice, TestDevice, TestDevice]
  const boris = first.person.jid
  await inTime(
    anna.does(async ({ listContactDevices, setContactDeviceTrust }) => {
      for (const { deviceId, fingerprint } of await listContactDevices(boris))
        setContactDeviceTrust(boris, deviceId, 'verified', fingerprint)
    }),
  )
  const state = (device: TestDevice) => device.does(({ calls }) => calls.current?.state)
  const call = async () => {
    anna.does(({ calls }) => void calls.startOutgoing(boris, ['audio']))
    await pass(3000)
    return anna.does(({ calls }) => calls.current!.id)
  }
  const missed = (device: TestDevice) =>
    all.shown(device, 'anna+boris').filter(({ callEvent }) => callEvent === 'missed').length
  return { anna, boris, first, second, fresh, state, call, missed }
}

test('a call that is taken on, or beside, a new phone rings on nowhere', async () => {
  const { anna, first, second, fresh, state, call, missed } = await family()
  const his = [first, second, fresh]
  for (const [taker, answers] of [
    [fresh, true],
    [first, true],
    [fresh, false],
  ] as const) {
    await call()
    expect(his.map(state)).toEqual(['ringing', 'ringing', 'ringing'])
    taker.does(({ calls }) => (answers ? void calls.acceptIncoming() : calls.rejectIncoming()))
    await pass(3000)
    const there = his.map((device) => (answers && device === taker ? 'active' : undefined))
    expect([state(anna), ...his.map(state)]).toEqual([answers ? 'active' : undefined, ...there])
    anna.does(({ calls }) => void calls.hangup())
    await pass(3000)
  }
  expect(his.map(missed)).toEqual([0, 0, 0])
  await call()
  await pass(OVER_MS)
  expect(his.map(missed)).toEqual([1, 1, 1])
})

test('of a call from the time away only devices that count can say that it was answered', async () => {
  const { anna, boris, first, second, fresh, call, missed } = await family()
  await second.close('closed')
  for (const taker of [first, fresh]) {
    await call()
    taker.does(({ calls }) => void calls.acceptIncoming())
    await pass(3000)
    anna.does(({ calls }) => void calls.hangup())
    await pass(3000)
  }
  await second.open() // of his new phone, Anna says so
  await pass(3000)
  await second.close('killed', 60_000)
  await second.open() // it reads the same again, whose keys are used
  await pass(OVER_MS)
  expect(missed(second)).toBe(0)

  const thief = fresh.does(({ omemo }) => omemo.deviceId!)
  second.does(({ setContactDeviceTrust }) => setContactDeviceTrust(boris, thief, 'untrusted'))
  await second.close('closed')

  const id = await call()
  await pass(OVER_MS)
  // Whoever knows the password says that he has answered: sealed by his device, and by its mere look.
  await inTime(
    fresh.does(async ({ sealControl, getXmpp }) => {
      const sealed = await sealControl('call', boris, 'chat', callStep('accept', id))
      const junk = [xml('encrypted', { xmlns: NS.OMEMO }), xml('control', { xmlns: CONTROL_NS, kind: 'call' })]
      for (const words of [sealed, junk])
        await getXmpp()!.send(
          xml('message', { type: 'chat', to: boris, id }, xml('body'), ...words, xml('store', { xmlns: NS.HINTS })),
        )
    }),
  )
  await second.open()
  await pass(OVER_MS)
  expect([first, second].map(missed)).toEqual([1, 1])
})
