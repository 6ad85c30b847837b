import { expect, test } from 'vitest'
import { applyModerationState, beginModeration } from '@/cabins/moderation/moderationState'
import type { MusicMember } from '@/cabins/musicRoomSnapshot'
import { cabinMemberMenuItems, type MemberMenuAround } from '@/cabinui/people/memberMenu'
import { PersonVolume } from '@/cabinui/people/PersonVolume'
import { ContextMenu } from '@/look/menu/ContextMenu'
import { mount, press } from '@/look/testing/mount'

const ROOM = 'music-one@groups.kavinta.test'
const boris: MusicMember = {
  nick: 'boris',
  jid: 'boris@kavinta.test',
  isMe: false,
  isDj: false,
  inVoice: true,
  speaking: false,
  muted: false,
  volume: 1,
}
const around: MemberMenuAround = {
  room: ROOM,
  cabinName: 'Гостиная',
  cabin: undefined,
  voice: 'off',
  affiliation: 'member',
  isHead: false,
  moderation: { status: 'ready', compatible: true },
  sharers: [],
  hostsMusic: false,
  showDevices() {},
  watchScreen() {},
}

/** What can be pressed; the others in brackets. */
const menu = (member: Partial<MusicMember>, change: Partial<MemberMenuAround>): string =>
  cabinMemberMenuItems({ ...boris, ...member }, { ...around, ...change })
    .map(({ id, disabled }) => (disabled ? `(${id})` : id))
    .join(' ')

test.each<[string, Partial<MusicMember>, Partial<MemberMenuAround>, string]>([
  ['somebody in the cabin', {}, {}, 'mute write omemo summon call copy'],
  ['while the user talks himself', {}, { voice: 'on' }, 'mute write omemo summon (call) copy'],
  ['somebody whom the room hides', { jid: undefined }, {}, 'mute (write) (summon) (call) copy'],
  ['for a visitor', {}, { affiliation: 'none' }, 'mute write omemo (summon) call copy'],
  ['for the owner', {}, { affiliation: 'owner' }, 'mute write omemo summon call copy kick'],
  ['who shows his screen', {}, { sharers: ['boris'] }, 'mute write omemo summon call copy watch'],
  ['for the host of the music', {}, { hostsMusic: true }, 'mute write omemo summon call copy handover'],
  ['for the head', {}, { isHead: true }, 'mute write omemo summon call copy mute-all'],
  ['for the head, who is not in voice', { inVoice: false }, { isHead: true }, 'mute write omemo summon call copy'],
  [
    'for the head, until the server has answered',
    {},
    { isHead: true, moderation: { status: 'loading', compatible: true } },
    'mute write omemo summon call copy (mute-all)',
  ],
  [
    'for the head, beside an old program',
    {},
    { isHead: true, moderation: { status: 'ready', compatible: false } },
    'mute write omemo summon call copy (mute-all)',
  ],
  ['the user himself', { isMe: true }, {}, '(none)'],
])('the menu of %s', (_name, member, change, items) => {
  expect(menu(member, change)).toBe(items)
})

test('whom the head silenced he lets speak again, also beside an old program', () => {
  const rows = [{ nick: 'boris', jid: 'boris@kavinta.test', muted: true }]
  beginModeration('anna@kavinta.test', ROOM)
  applyModerationState({ room: ROOM, compatible: false, generation: 'a', revision: 1, rows }, 'anna@kavinta.test', true)
  expect(menu({}, { isHead: true, moderation: { status: 'ready', compatible: false } })).toContain(' mute-all')
})

test('Tab goes round between the volume, its button and the first action, wherever it began', () => {
  const items = cabinMemberMenuItems(boris, around)
  const header = <PersonVolume member={boris} name="boris" />
  const unmount = mount(<ContextMenu x={0} y={0} items={items} header={header} onClose={() => {}} />)
  const after = (key: string, shiftKey = false) => {
    press(key, { shiftKey })
    return document.activeElement!.textContent || document.activeElement!.getAttribute('aria-label')
  }
  const round = ['Громкость у меня: boris', '100%', 'Заглушить у себя']
  expect(round.map(() => after('Tab'))).toEqual(round)
  expect(after('ArrowDown')).toBe('Написать')
  expect(after('Tab', true)).toBe('100%')
  unmount()
})
