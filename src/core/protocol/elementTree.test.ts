import { xml, type Element } from '@xmpp/client-core'
import { expect, test } from 'vitest'
import { callElementToTree, treeToCallElement } from '@/core/protocol/elementTree'

const nested = (levels: number): Element => (levels === 1 ? xml('a') : xml('a', {}, nested(levels - 1)))
const wide = (elements: number) => xml('a', {}, ...Array.from({ length: elements - 1 }, () => xml('b')))

test('an element survives the way there and back', () => {
  const element = xml('jingle', { xmlns: 'urn:xmpp:jingle:1', sid: 's<1' }, 'текст', xml('rtp:x', {}, xml('y'), 'z'))
  const sent: unknown = JSON.parse(JSON.stringify(callElementToTree(element)))
  expect(treeToCallElement(sent).toString()).toBe(element.toString())
})

test('limits: 4000 elements and 33 levels', () => {
  expect(callElementToTree(wide(4000)).children).toHaveLength(3999)
  expect(() => callElementToTree(wide(4001))).toThrow('Call signal is too large')
  expect(treeToCallElement(callElementToTree(nested(33))).name).toBe('a')
  expect(() => callElementToTree(nested(34))).toThrow('Call signal is too large')
  const tooDeep = { name: 'a', attrs: {}, children: [callElementToTree(nested(33))] }
  expect(() => treeToCallElement(tooDeep)).toThrow('Invalid encrypted call tree')
})

test.each([
  [null, 'tree'],
  [{ name: 'a b', attrs: {}, children: [] }, 'element'],
  [{ name: 'a', attrs: [], children: [] }, 'element'],
  [{ name: 'a', attrs: {}, children: {} }, 'element'],
  [{ name: 'a', attrs: { 'x="1" y': '' }, children: [] }, 'attribute'],
  [{ name: 'a', attrs: { x: 1 }, children: [] }, 'attribute'],
  [{ name: 'a', attrs: {}, children: [1] }, 'tree'],
])('refuses %j', (tree, what) => expect(() => treeToCallElement(tree)).toThrow(`Invalid encrypted call ${what}`))
