import { expect, it } from 'vitest'
import { buildTiles } from '@/domvara/stage/buildTiles'
import type { VideoFeed } from '@/domvara/state/mediaState'

const person = (peerId: string, self = false) => ({
  peerId,
  self,
  deviceId: peerId,
  name: peerId,
  onAir: false,
  screen: false,
  deafened: false,
  lastSeen: 0,
})
const stream = {} as MediaStream
const feed = (peerId: string, source: VideoFeed['source'], local = false): VideoFeed => ({
  key: `${peerId}:${source}`,
  peerId,
  source,
  stream,
  local,
  watching: true,
  hasAudio: false,
})
const base = {
  media: { connected: false, feeds: [] as VideoFeed[] },
  participants: [person('me', true), person('boris')],
  nameOf: ({ name }: { name: string }) => name,
  camera: null as MediaStream | null,
  screen: null as MediaStream | null,
  videoOnly: false,
  enlarged: null as string | null,
}
const keys = (change: Partial<typeof base>) => buildTiles({ ...base, ...change }).map(({ key }) => key)

it('puts the pictures before the people without one', () => {
  const media = { connected: true, feeds: [feed('me', 'camera', true), feed('gone', 'screen')] }
  const cases: [Partial<typeof base>, string[]][] = [
    [{}, []],
    [{ camera: stream }, ['me:camera', 'boris:avatar']],
    [{ screen: stream }, ['me:screen', 'me:avatar', 'boris:avatar']],
    [{ camera: stream, videoOnly: true }, ['me:camera']],
    [{ media, camera: stream, screen: stream }, ['me:camera', 'gone:screen', 'boris:avatar']],
    [{ media, enlarged: 'gone:screen' }, ['gone:screen', 'me:camera', 'boris:avatar']],
    [{ media, enlarged: 'no longer there' }, ['me:camera', 'gone:screen', 'boris:avatar']],
  ]
  for (const [change, expected] of cases) expect(keys(change)).toEqual(expected)
  const [own, other] = buildTiles({ ...base, media })
  expect([own!.mirrored, other!.mirrored, other!.name]).toEqual([true, false, 'Участник'])
})
