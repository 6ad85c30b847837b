import fc from 'fast-check'
import { beforeEach, expect, test } from 'vitest'
import { cabinElement, mujiElement, preparingElement } from '@/cabinmedia/presence/cabinElement'
import { handleMucCallPresence, type MujiPresenceInfo, onMujiPresence } from '@/cabinmedia/presence/readRoomVoice'
import { setVoicePresenceRoom, voicePresenceChildren } from '@/cabinmedia/presence/sendCabinPresence'
import { VoiceRosterCue } from '@/cabinmedia/presence/rosterCue'
import { forgetVoiceLinks, normalizeVoiceLinks, rememberVoiceLinks } from '@/cabinmedia/presence/voiceLinks'
import { mergeCabinVoicePairs } from '@/cabinmedia/presence/voicePairs'
import {
  cabinScreenState,
  hasCabinPerson,
  onCabinScreenState,
  setCabinScreenRoom,
  setCabinSelfSignals,
  setScreenSharing,
  setWatchingScreen,
} from '@/cabinmedia/state/cabinMediaState'
import { NS } from '@/core/namespaces'
import { findContact } from '@/core/session/contactList'
import { useSession } from '@/core/session/sessionStore'
import { tries } from '@/core/testing/tries'
import { type Element, xml } from '@/xmpp/client/createXmppClient'

const room = 'music-1@groups.test'
const roomState = () => findContact(useSession.getState().contacts, room)!

const user = (...codes: string[]) =>
  xml(
    'x',
    { xmlns: NS.MUC_USER },
    xml('item', { jid: 'someone@test/phone' }),
    ...codes.map((code) => xml('status', { code })),
  )
const presence = (nick: string, type: string | undefined, ...children: Element[]) =>
  handleMucCallPresence(xml('presence', { from: `${room}/${nick}`, ...(type && { type }) }, ...children))

let heard: [string, MujiPresenceInfo][] = []
onMujiPresence((_room, nick, info) => heard.push([nick, info]))

beforeEach(() => {
  useSession.getState().reset()
  for (const nick of ['anna', 'boris', '__proto__']) useSession.getState().setMucOccupant(room, nick, true)
  setCabinScreenRoom(room)
  heard = []
})

test('what one program tells of its voice, another one reads; a nick may be any text', () => {
  rememberVoiceLinks(room, [{ nick: 'anna', state: 'failed' }])
  setCabinSelfSignals({ mic: false, deaf: true, cam: false })
  presence('__proto__', undefined, user(), preparingElement(), cabinElement(room))
  expect(roomState()).toMatchObject({ callNicks: ['__proto__'], callPreparingNicks: ['__proto__'] })
  presence('__proto__', undefined, user(), mujiElement(room, true), cabinElement(room))
  expect(roomState().callPreparingNicks).toEqual([])
  expect(Object.entries(roomState().callVoicePairs!)).toEqual([['__proto__', [{ nick: 'anna', state: 'failed' }]]])
  const { people } = cabinScreenState()
  expect(Object.entries(people)).toEqual([['__proto__', { mic: false, deaf: true, cam: false }]])
  expect(heard.at(-1)![1]).toEqual({ inCall: true, preparing: false, pairUpdate: true })

  presence('__proto__', 'unavailable', user('307'))
  expect(roomState().callNicks).toEqual([])
  expect(hasCabinPerson(room, '__proto__')).toBe(false)
  expect(heard.at(-1)![1]).toEqual({ inCall: false, preparing: false, thrownOut: true })
  presence('anna', 'unavailable', user('307', '333'))
  expect(heard.at(-1)![1].thrownOut).toBeUndefined()
  forgetVoiceLinks(room)
})

test('a presence that says nothing new moves nothing; one from before the line was lost is forgotten', () => {
  presence('anna', undefined, user(), cabinElement(room))
  let changes = 0
  const stop = onCabinScreenState(() => changes++)
  presence('anna', undefined, user(), cabinElement(room))
  expect(changes).toBe(0)
  useSession.getState().setMucOccupant(room, 'anna', false)
  presence('boris', undefined, user('110'), cabinElement(room))
  expect(Object.keys(cabinScreenState().people)).toEqual(['boris'])
  stop()
})

test('whose device vanishes in a talk shows no screen any more, also while another one of his is in the room', () => {
  setScreenSharing(true)
  presence('anna', undefined, user(), mujiElement(room), cabinElement(room))
  presence('boris', undefined, user(), cabinElement(room))
  setScreenSharing(false)
  expect(cabinScreenState().sharers).toEqual(['anna', 'boris'])
  for (const nick of ['anna', 'boris']) presence(nick, undefined, user())
  // Without voice, older programs say nothing of their screen when they tell a new colour.
  expect(cabinScreenState().sharers).toEqual(['boris'])
})

test('whoever shows a screen is seen doing so after his return to the room, also without voice', () => {
  const said = () => voicePresenceChildren(room).map(({ name, attrs }) => `${name} ${attrs.screen ?? ''}`)
  expect(said()).toEqual([])
  setScreenSharing(true)
  expect(said()).toEqual(['cabin 1'])
  setVoicePresenceRoom(room, true)
  expect(said()).toEqual(['muji ', 'cabin 1'])
  setVoicePresenceRoom(room, false)
  setScreenSharing(false)
})

test('the own signals: an unknown microphone is left out, "watch" goes to the shown room alone', () => {
  setCabinSelfSignals({ mic: null, deaf: false, cam: true })
  setWatchingScreen(room, true)
  const attributes = Object.entries(cabinElement(room).attrs).map((pair) => pair.join(' '))
  expect(attributes.join(', ')).toBe(
    'xmlns urn:tremzor:cabin:0, v 1, mod 1, screen 0, deaf 0, cam 1, media muji, plat phone, robot 1, tresic 0, watch 1',
  )
  expect(cabinElement('other@groups.test').attrs.watch).toBeUndefined()
  setCabinScreenRoom('other@groups.test')
  expect(cabinScreenState().watchingScreen).toBe(false)
})

test('links: the first nine are looked at, and what can’t be true is dropped', () => {
  const links = ['b', 'me', 'a', 'a', 'x'.repeat(257), '', 'c', 'd', 'e', 'f'].map((nick) => ({
    nick,
    state: 'failed',
  }))
  links[6]!.state = 'fine'
  expect(normalizeVoiceLinks(links, 'me').map(({ nick }) => nick)).toEqual(['a', 'b', 'd', 'e'])
})

test('a pair that both report shows the worse of their words, and only members count', () => {
  const reported = {
    anna: [{ nick: 'boris', state: 'failed' } as const],
    boris: [{ nick: 'anna', state: 'reconnecting' } as const, { nick: 'gone', state: 'failed' } as const],
  }
  const own = [{ nick: 'anna', state: 'connecting' } as const]
  expect(mergeCabinVoicePairs(['boris', 'anna', 'me', '__proto__'], reported, 'me', own)).toEqual([
    { nicks: ['anna', 'boris'], state: 'reconnecting' },
    { nicks: ['anna', 'me'], state: 'connecting' },
  ])
})

test('the cue is silent for whoever was there before, and for those who still prepare', () => {
  const cues: string[] = []
  const cue = new VoiceRosterCue((kind, nicks) => cues.push(`${kind} ${nicks.join()}`))
  const view = { room, self: 'me', voiceOn: true, rosterReady: true, preparing: [] as string[] }
  cue.update({ ...view, inVoice: ['anna', 'me'] })
  cue.update({ ...view, inVoice: ['anna', 'me', 'boris'], preparing: ['boris'] })
  expect(cues).toEqual([])
  cue.update({ ...view, inVoice: ['me', 'boris'] })
  expect(cues).toEqual(['left anna', 'joined boris'])
  cue.update({ ...view, voiceOn: false, inVoice: [] })
  cue.update({ ...view, inVoice: ['vera'] })
  expect(cues).toHaveLength(2)
})

const text = fc.string({ maxLength: 12 })
const name = fc.constantFrom('muji', 'cabin', 'voice-pairs', 'peer', 'preparing', 'x', 'status', 'item')
const xmlns = fc.constantFrom('urn:xmpp:jingle:muji:0', 'urn:tremzor:cabin:0', 'urn:tremzor:cabin-voice-pairs:1', 'odd')
const { node } = fc.letrec<{ node: Element }>((tie) => ({
  node: fc
    .tuple(
      name,
      fc.record({ xmlns, nick: text, state: text, code: text, mic: text }, { requiredKeys: [] }),
      fc.oneof({ maxDepth: 3 }, fc.constant([]), fc.array(tie('node'), { maxLength: 3 })),
    )
    .map(([tag, attributes, children]) => xml(tag, { ...attributes }, ...children)),
}))

test('hostile: whatever a presence holds, it is read to the end', () => {
  fc.assert(
    fc.property(
      text,
      fc.array(node, { maxLength: 4 }),
      fc.constantFrom(undefined, 'unavailable', 'error'),
      (...odd) => {
        const [nick, children, type] = odd
        heard = []
        presence(nick, type, ...children)
        expect(heard).toHaveLength(nick ? 1 : 0)
      },
    ),
    tries(200),
  )
})
