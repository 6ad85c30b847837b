import { expect, test } from 'vitest'
import { mergeArchiveSyncPoints } from '@/xmpp/archive/syncPoint'

test.each([
  [{}, {}, null],
  [{}, { lastId: 'b', lastTs: 5 }, { lastId: 'b', lastTs: 5 }],
  [
    { lastId: 'a', lastTs: 9 },
    { lastId: 'b', lastTs: 5 },
    { lastId: 'a', lastTs: 9 },
  ],
  [{ lastId: 'a', lastTs: 5 }, { lastTs: 9 }, { lastId: 'a', lastTs: 9 }],
  [{ lastId: 'a' }, { lastId: 'b', lastTs: 0 }, { lastId: 'b' }],
])('%j and %j', (old, next, merged) => expect(mergeArchiveSyncPoints(old, next)).toEqual(merged))
