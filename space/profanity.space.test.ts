import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { openTestDevice, prepareTestDevices } from '@/crypto/manager/testDevice'
import { makePeople } from '@/xmpp/testing/people'
import { startProfanity } from './profanity.ts'

prepareTestDevices()

test('a program by other people reads our texts, and we read theirs', async () => {
  const [anna, carol] = await makePeople('anna', 'carol')
  const home = mkdtempSync(join(tmpdir(), 'profanity-'))
  const there = await startProfanity(carol!, Number(process.env.SPACE_PORT), home)
  onTestFinished(async () => {
    await there.stop()
    rmSync(home, { recursive: true, force: true })
  })
  const here = await openTestDevice(anna!)
  await here.start()
  const hasPreKey = (message: { toString(): string }) => message.toString().includes('prekey="true"')

  const first = await here.encryptMessage(carol!.jid, 'Привет')
  expect(hasPreKey(first![0]!)).toBe(true)
  await here.sends(carol!.jid, 'Привет')
  await there.reads(/Привет/)

  there.types(`/msg ${anna!.jid} hello there`)
  const answer = await vi.waitUntil(() => here.messages.find((message) => message.getChild('encrypted')), 15_000)
  expect(await here.decryptMessage(answer)).toBe('hello there')
  const next = await here.encryptMessage(carol!.jid, 'Как дела?')
  expect(next![0]!.getChild('header')!.getChildren('key').filter(hasPreKey)).toHaveLength(1) // our own device's
})
