import { expect, test, vi } from 'vitest'

const film = { id: 'm1', from: 'boris@kavinta.test', to: 'anna@kavinta.test', body: '', ts: 1, mine: false }
const fileOf = (mediaUrl: string) => ({ ...film, mediaKind: 'video' as const, mediaUrl, fileName: mediaUrl.slice(-7) })

async function startProgram() {
  vi.resetModules()
  ;(await import('@/xmpp/ports')).encryption.canEncrypt.connect(() => true)
  ;(await import('@/xmpp/history/localHistory')).initLocalHistory()
  ;(await import('@/core/session/sessionStore')).useSession.getState().setOnline('anna@kavinta.test/here')
  return {
    ...(await import('@/chat/actions/forwardMessage')),
    ...(await import('@/media/outbox/showKeptFiles')),
  }
}

test('a forwarded file that was being fetched when the program ended is told of at the next start', async () => {
  const { forwardMessage } = await startProgram()
  vi.stubGlobal('fetch', (url: string) =>
    url.includes('old') ? Promise.reject(new Error('404')) : new Promise(() => {}),
  )
  void forwardMessage('clara@kavinta.test', fileOf('https://share.kavinta.test/sea.mp4'), 'Борис')
  await forwardMessage('clara@kavinta.test', fileOf('https://share.kavinta.test/old.mp4'), 'Борис')
  document.body.replaceChildren()
  await (await startProgram()).showLostFiles()
  expect(document.body.textContent).toContain('«sea.mp4» не ушёл')
  expect(document.body.textContent).not.toContain('old.mp4')
})
