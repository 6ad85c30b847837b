import { expect, test } from 'vitest'
import { chatName, memberName, nameInRoom } from '@/core/chatprefs/chatName'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { useSession } from '@/core/session/sessionStore'

const ROOM = 'family@groups.kavinta.test'
const ZINA = 'zina1951@kavinta.test'

test('whoever was renamed is called so wherever he stands; a nick says who somebody is only if nothing else does', () => {
  useSession.setState({
    jid: 'anna@kavinta.test/pc',
    contacts: [
      { jid: ZINA, name: 'zina1951' },
      {
        jid: ROOM,
        name: 'Семья',
        kind: 'group',
        mucMembers: [
          { jid: ZINA, nick: 'Зинуля', affiliation: 'member' },
          { jid: 'guest@kavinta.test', nick: 'Гость', affiliation: 'member' },
        ],
      },
    ],
  })
  const names = () => [chatName(ZINA), nameInRoom(ROOM, 'Зинуля'), memberName(ROOM, ZINA)]
  expect(names()).toEqual(['zina1951', 'Зинуля', 'zina1951'])
  expect(memberName(ROOM, 'guest@kavinta.test')).toBe('Гость')
  useChatPrefs.getState().setNickname(ZINA, 'Бабушка Зина')
  expect(names()).toEqual(['Бабушка Зина', 'Бабушка Зина', 'Бабушка Зина'])
  useChatPrefs.getState().setNickname(ZINA, '')
})
