import { expect, test, vi } from 'vitest'
import { emptyDatabases } from '@/core/testing/emptyDatabases'
import { localStorageOnDisk, untilInDatabase } from '@/core/testing/killedBrowser'

const anna = 'anna@kavinta.test'
const boris = 'boris@kavinta.test'

/** The program as it starts: first the login form, then the rest with decisions of its own. */
async function startProgram() {
  vi.resetModules()
  const { featuresReady } = await import('@/shell/boot/featuresReady')
  await featuresReady()
  const { useSession } = await import('@/core/session/sessionStore')
  const comes = (jid: string) => useSession.setState({ jid })
  return {
    comes,
    ...(await import('@/chat/drafts/chatDrafts')),
    ...(await import('@/chat/composer/plainChatMode')),
  }
}

test('what was written and decided last before a crash is there when the chats open, and for nobody else', async () => {
  emptyDatabases()
  localStorage.clear()
  const first = await startProgram()
  first.comes(anna)
  first.setPlainChatMode(anna, boris, true)
  await untilInDatabase('tremzor.plain-chat', '"1"')
  const browserDies = localStorageOnDisk()
  first.setChatDraft(boris, 'Длинное письмо')
  first.setPlainChatMode(anna, boris, false)
  await untilInDatabase('tremzor.chatDrafts', 'sealed')
  await untilInDatabase('tremzor.plain-chat', '"0"')
  browserDies()
  const second = await startProgram()
  second.comes(anna)
  expect([second.getChatDraft(boris), second.isPlainChatMode(anna, boris)]).toEqual(['Длинное письмо', false])
  second.comes('gleb@kavinta.test')
  expect(second.getChatDraft(boris)).toBe('')
})
