import { expect, test, vi } from 'vitest'
import { emptyDatabases } from '@/core/testing/emptyDatabases'
import { localStorageOnDisk, untilInDatabase } from '@/core/testing/killedBrowser'

const anna = 'anna@kavinta.test'
const boris = 'boris@kavinta.test'
const gleb = 'gleb@kavinta.test'
const vera = 'vera@kavinta.test'

async function openPage() {
  vi.resetModules()
  const { useSession } = await import('@/core/session/sessionStore')
  const comes = (jid: string) => useSession.setState({ jid })
  comes(anna)
  return { ...(await import('@/chat/drafts/chatDrafts')), ...(await import('@/core/decisionCopy')), comes }
}

const record = async (): Promise<string> => {
  const { changeRecord } = await import('@/core/recordDatabase')
  let text = ''
  await changeRecord('tremzor.chatDrafts', (stored) => void (text = JSON.stringify(stored)))
  return text
}

test('a crash takes nothing that was typed and brings back nothing that was sent; the copy is sealed', async () => {
  emptyDatabases()
  localStorage.clear()
  const first = await openPage()
  first.setChatDraft(boris, 'Уже отправлено')
  await untilInDatabase('tremzor.chatDrafts', 'sealed')
  const browserDies = localStorageOnDisk()
  first.setChatDraft(vera, 'Длинное письмо')
  first.clearChatDraft(boris)
  await untilInDatabase('tremzor.chatDrafts', '"number":2')
  expect(await record()).not.toContain('письмо')

  browserDies()
  const second = await openPage()
  expect(second.getChatDraft(boris)).toBe('Уже отправлено')
  await second.decisionsRestored()
  expect([boris, vera].map(second.getChatDraft)).toEqual(['', 'Длинное письмо'])
  second.comes(gleb)
  second.setChatDraft(vera, 'От Глеба')
  await untilInDatabase('tremzor.chatDrafts', `"${gleb}":{"sealed"`)
  second.comes(anna)
  const diesAgain = localStorageOnDisk()
  second.clearAllChatDrafts()
  await untilInDatabase('tremzor.chatDrafts', `"${anna}":{}`)

  diesAgain()
  const third = await openPage()
  await third.decisionsRestored()
  expect(third.getChatDraft(vera)).toBe('') // she had signed out
  third.comes(gleb)
  expect(third.getChatDraft(vera)).toBe('От Глеба')
})

test('whoever signed out here and types in another tab keeps that copy, whoever types here next', async () => {
  emptyDatabases()
  localStorage.clear()
  const here = await openPage()
  here.clearAllChatDrafts()
  await untilInDatabase('tremzor.chatDrafts', `"${anna}":{}`)
  const there = await openPage()
  there.setChatDraft(vera, 'Длинное письмо')
  await untilInDatabase('tremzor.chatDrafts', `"${anna}":{"sealed"`)
  here.comes(gleb)
  here.setChatDraft(vera, 'От Глеба')
  await untilInDatabase('tremzor.chatDrafts', `"${gleb}":{"sealed"`)
  expect(await record()).toContain(`"${anna}":{"sealed"`)
})
