import { act } from 'react'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { log } from '@/core/log/logger'
import { button, mount } from '@/look/testing/mount'
import { sendDevReport } from '@/settings/reports/developerReport'
import { cutToBytes, keepNewest, redactReportText, reportBody } from '@/settings/reports/reportBody'
import { verifyReportReceipt } from '@/settings/reports/reportReceipt'
import { SendToDevelopersButton } from '@/settings/reports/SendToDevelopersButton'

afterEach(() => void vi.restoreAllMocks())

const answer = (body: unknown, status = 200) =>
  new Response(typeof body === 'string' ? body : JSON.stringify(body), { status })
const confirms = (body: unknown, kind = 'call') => verifyReportReceipt(answer(body), new AbortController().signal, kind)

test('only a receipt for this kind of report counts', async () => {
  expect(await confirms({ ok: true, id: 'call-123456-abc123' })).toBe(true)
  expect(await confirms({ ok: true, id: 'call-123456-abc123' }, 'video-call')).toBe(false)
  for (const id of ['call-12345-abc123', 'call-123456-ABC123', 'call-123456-abc1234', 7])
    expect(await confirms({ ok: true, id })).toBe(false)
  expect(await confirms([])).toBe(false)
  expect(await confirms(`${JSON.stringify({ ok: true, id: 'call-123456-abc123' })}${' '.repeat(4096)}`)).toBe(false)
})

test.each([
  [429, '', 'Отчётов пришло слишком много, попробуйте позже'],
  [503, '', 'Сервер ответил 503. Получение отчёта не подтверждено.'],
  [200, '<html>', 'Сервер не подтвердил получение. Отчёт мог быть получен.'],
])('an answer of %i is explained', async (status, body, error) => {
  vi.spyOn(globalThis, 'fetch').mockResolvedValue(answer(body, status))
  expect(await sendDevReport({ kind: 'app', title: '', text: '' })).toEqual({ ok: false, error })
})

test('a log loses its oldest lines, other texts their end', () => {
  const lines = Array.from({ length: 2000 }, (_, i) => `строка ${i}`).join('\n')
  expect(keepNewest(lines, 1500, 400_000)).toMatch(
    /^…начало отрезано, показаны последние 1500 строк из 2000\nстрока 500\n/,
  )
  const short = keepNewest(lines, 1500, 1000)
  expect(new TextEncoder().encode(short).length).toBeLessThanOrEqual(1000)
  expect(short).toMatch(/строка 1999$/)
  expect(keepNewest('a\nb', 2, 3)).toBe('a\nb')

  const cut = cutToBytes('я'.repeat(300_000), 400_000)
  expect(cut).toBe(`${'я'.repeat(199_900)}\n…дальше обрезано, отчёт был слишком длинным`)

  vi.spyOn(log, 'getText').mockReturnValue(`${'давно '.repeat(100_000)}\nтолько что`)
  expect(reportBody('что было', true)).toMatch(/^что было\n\n===== Общий журнал приложения =====\n.*\nтолько что$/)
})

test('no key, token or password leaves the device', () => {
  const key = 'ab'.repeat(44)
  const text = `aesgcm://share.test/x.jpg#${key}\n${key}\n12345678:${'t'.repeat(35)}\n"password": "тайна", pass="x y"`
  expect(redactReportText(text)).not.toMatch(/abab|tttt|тайна|x y|share/)
})

test('the button reads its text at the press, and thanks for good', async () => {
  const sent: string[] = []
  vi.spyOn(globalThis, 'fetch').mockImplementation((_, init) => {
    sent.push(JSON.parse(init!.body as string).body)
    return Promise.resolve(sent.length === 1 ? answer('', 500) : answer({ ok: true, id: 'push-123456-abc123' }))
  })
  let text = 'раньше'
  onTestFinished(mount(<SendToDevelopersButton kind="push" title="" getText={() => text} />))
  text = 'сейчас'
  const press = () => act(async () => button('Отправить разработчикам')?.click())
  await press()
  await vi.waitFor(() => expect(document.body.textContent).toContain('Сервер ответил 500'))
  await press()
  await act(() => vi.waitFor(() => expect(document.body.textContent).toContain('Спасибо Вам 🪐')))
  expect(sent).toEqual(['сейчас', 'сейчас'])
  expect(button('Отправить разработчикам')).toBeUndefined()
})
