import { afterEach, expect, it, vi } from 'vitest'
import { buildChatLogDump, saveChatLog } from '@/chat/menus/chatLogDump'
import { conversationKey } from '@/core/jid'
import { log } from '@/core/log/logger'
import type { ChatMessage } from '@/core/session/chatMessage'
import { useSession } from '@/core/session/sessionStore'

afterEach(() => {
  useSession.getState().reset()
  vi.unstubAllGlobals()
})

it('tells about the chat without its texts', () => {
  const messages = Array.from({ length: 500 }, (_, n): ChatMessage => ({
    id: `m${n}`,
    from: 'anna@x.y',
    to: 'olga@x.y',
    body: 'тайна',
    ts: n,
    mine: n % 2 === 0,
    encrypted: true,
  }))
  useSession.setState({ jid: 'olga@x.y/phone', messages: { [conversationKey('olga@x.y', 'anna@x.y')]: messages } })
  log.clear()
  log.info('msg', 'something about Anna@x.y')
  log.info('ui', 'something else')
  const dump = buildChatLogDump('anna@x.y/tablet')
  expect(dump).toContain('messages in chat: 500')
  expect(dump).toContain('something about')
  expect(dump).not.toContain('something else')
  expect(dump.match(/kind=text/g)).toHaveLength(120)
  expect(dump).toContain('in | m499 | kind=text | mime=- | chars=5 | e2ee')
  expect(dump).not.toContain('тайна')
})

it('copies the log when the save dialog was closed', async () => {
  const saveFile = vi.fn(() => Promise.resolve({ ok: false, canceled: true }))
  const writeText = vi.fn(() => Promise.resolve())
  vi.stubGlobal('tremzorchat', { platform: 'win32', saveFile })
  vi.stubGlobal('navigator', { clipboard: { writeText } })
  expect(await saveChatLog('лог', 'мама и папа/дом@x.y', 'TEST')).toEqual({ ok: true, via: 'clipboard' })
  expect(saveFile).toHaveBeenCalledWith(
    expect.objectContaining({ fileName: expect.stringMatching(/^tremzor-log-мама_и_папа-\d{4}-.{14}\.txt$/) }),
  )
  expect(writeText).toHaveBeenCalledWith('лог')
})
