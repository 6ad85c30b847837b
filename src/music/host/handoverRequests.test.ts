import { expect, test } from 'vitest'
import {
  handOver,
  hearHandoverRequest,
  openRequests,
  requestHandover,
  respondToHandover,
} from '@/music/host/handoverRequests'
import { claimMusic } from '@/music/host/hostProtocol'
import { isHost } from '@/music/host/musicParty'
import { evening } from '@/music/testing/modelRoom'

async function hosted(...others: string[]) {
  const all = await evening('Анна', 'Борис', ...others)
  void claimMusic(all.party(0))
  await all.room.pass(1000)
  return all
}

test('the host declines a request, and gives the music away at the next one', async () => {
  const { room, party } = await hosted()
  const [host, guest] = [party(0), party(1)]
  const ask = async () => {
    const asked = requestHandover(guest)
    expect(guest.feedback).toBe('Отправляем запрос…')
    await room.pass(1000)
    await asked
    expect(guest.feedback).toBe('Ведущий получил запрос.')
    expect(openRequests(host)).toEqual(['Борис'])
  }
  await ask()
  await expect(requestHandover(guest)).rejects.toThrow('Запрос уже отправлен. Подождите ответа ведущего.')
  await Promise.all([respondToHandover(host, 'Борис', false), room.pass(1000)])
  expect(guest.feedback).toBe('Ведущий отклонил запрос.')
  expect(openRequests(host)).toEqual([])
  await expect(respondToHandover(host, 'Борис', true)).rejects.toThrow('Запрос больше не активен.')

  await ask()
  await Promise.all([respondToHandover(host, 'Борис', true), room.pass(1500)])
  expect([isHost(host), isHost(guest)]).toEqual([false, true])
  expect([guest.feedback, guest.request]).toEqual(['', undefined])
  await expect(handOver(host, 'Борис')).rejects.toThrow('Управление TREsic уже у другого участника.')
  await expect(requestHandover(guest)).rejects.toThrow('Войдите в голос каюты с активным ведущим TREsic.')
})

test('a host who doesn’t answer: the request is repeated, and then given up', async () => {
  const { room, people, party } = await hosted()
  people[0]!.loseLine()
  void requestHandover(party(1))
  await room.pass(1000)
  expect(party(1).feedback).toBe('Ждём подтверждения доставки…')
  await room.pass(6000)
  expect(party(1).request?.repeated).toBe(true)
  await room.pass(5000)
  expect(party(1).feedback).toBe('Ведущий не подтвердил получение. Можно повторить запрос.')
})

test('an undecided request runs out for both', async () => {
  const { room, party } = await hosted()
  void requestHandover(party(1))
  await room.pass(63_000)
  expect(openRequests(party(0))).toEqual([])
  expect(party(1).feedback).toBe('Ведущий не ответил. Можно повторить запрос.')
})

test('the host keeps ten requests, and only of those who are who they say', async () => {
  const names = Array.from({ length: 11 }, (_, index) => `Гость ${index}`)
  const { party } = await hosted(...names)
  const request = (nick: string, account = nick) =>
    hearHandoverRequest(party(0), nick, crypto.randomUUID(), { peer: `${account}@test`.toLowerCase(), direct: false })
  request('Борис', 'Гость 1')
  request('Кто-то')
  expect(openRequests(party(0))).toEqual([])
  for (const nick of names) request(nick)
  expect(openRequests(party(0))).toEqual(names.slice(0, 10))
  request(names[0]!)
  expect(openRequests(party(0))).toHaveLength(10)
  await expect(handOver(party(0), 'Кто-то')).rejects.toThrow('Участник больше не в голосе каюты.')
  await expect(handOver(party(0), 'Борис', 'another@test')).rejects.toThrow('Участник больше не в голосе каюты.')
})
