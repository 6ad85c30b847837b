import { expect, test, vi } from 'vitest'
import type { MessageRowProps } from '@/chat/messages/rowContract'
import { RowMedia } from '@/chat/messages/RowMedia'
import { interruptRecordings } from '@/core/recordings'
import type { ChatMessage } from '@/core/session/chatMessage'
import { mount } from '@/look/testing/mount'
import { rememberBlobUrl } from '@/xmpp/sending/sentPreviews'

test('a video that plays falls silent when a talk begins', () => {
  const chat = { peer: 'boris@kavinta.test', isRoom: false } as MessageRowProps['chat']
  const message = { id: 'v1', mine: true, mediaUrl: 'https://share.kavinta.test/v.mp4', mediaKind: 'video' }
  rememberBlobUrl('v1', 'blob:v1')
  const unmount = mount(<RowMedia chat={chat} message={message as ChatMessage} />)
  const video = document.querySelector('video')!
  const pause = vi.spyOn(video, 'pause')
  video.dispatchEvent(new Event('play'))
  interruptRecordings()
  expect(pause).toHaveBeenCalledOnce()
  unmount()
})
