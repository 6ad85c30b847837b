import { expect, test } from 'vitest'
import { buildZozazudGraph } from '@/notes/graph/graphModel'
import { findArea, graphView } from '@/notes/graph/graphView'
import type { Note } from '@/notes/store/vaultFormat'

test('«В этой папке» opens the notes of that folder alone', () => {
  const note = (id: string, folder: string) => ({ id, title: id, body: '', folder, tags: [] }) as unknown as Note
  const model = buildZozazudGraph([note('сад', 'Дача'), note('баня', 'Дача/Стройка'), note('крыша', 'Дача/Стройка')])
  const viewOf = (area?: string) =>
    graphView(model, { scope: 'all', centre: '', depth: 1, areaPage: 0, notePage: 0, area }, '')
  const folder = viewOf().topAreas[0]!.id
  const own = viewOf(folder).placedAreas.find(({ area }) => area.title === 'В этой папке')!.area
  expect(viewOf(own.id).listed.items.map(({ id }) => id)).toEqual(['сад'])
  expect(findArea(model, own.id)?.parentId).toBe(folder)
})
