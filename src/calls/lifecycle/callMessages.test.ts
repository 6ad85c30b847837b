import { expect, test, vi } from 'vitest'
import { callStep, sendCallMessage } from '@/calls/lifecycle/callMessages'
import { sealControl } from '@/crypto/control/sealControl'
import type { Element, XmppClient } from '@/xmpp/client/createXmppClient'
import { setLocalJid, setXmpp } from '@/xmpp/client/sessionRuntime'

vi.mock('@/crypto/control/sealControl')

test('a person whose server is silent holds up his own steps, and nobody else’s', async () => {
  const sent: string[] = []
  const send = async ({ attrs }: Element) => void sent.push(attrs.to!)
  setXmpp({ send } as unknown as XmppClient)
  setLocalJid('anna@kavinta.test/here')
  let answer = () => {}
  vi.mocked(sealControl).mockResolvedValue([])
  vi.mocked(sealControl).mockImplementationOnce(() => new Promise((resolve) => (answer = () => resolve([]))))

  const silent = ['carl@silent.test', 'carl@silent.test/phone'].map((to) =>
    sendCallMessage(to, callStep('retract', 'c')),
  )
  await sendCallMessage('boris@kavinta.test', callStep('propose', 'b'))
  expect(sent).toEqual(['boris@kavinta.test'])
  answer()
  await Promise.all(silent)
  expect(sent).toEqual(['boris@kavinta.test', 'carl@silent.test', 'carl@silent.test/phone'])
})
