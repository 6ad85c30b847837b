import { expect, onTestFinished, test, vi } from 'vitest'
import { Disk } from '@/shell/testing/disk'
import { Program } from '@/shell/testing/program'
import { settle, simulate } from '@/shell/testing/simulation'

test('a line that was slow keeps the order of what the server says', async () => {
  onTestFinished(simulate())
  const program = new Program('anna1', new Disk(), undefined, () => {})
  Object.assign(program, { hasNetwork: false, lagMs: 1000 })
  const line = program.run(() => new WebSocket('')) as WebSocket & { emit(event: 'message', text: string): void }
  line.addEventListener('error', () => {}) // there is nobody
  const heard: unknown[] = []
  line.addEventListener('message', ({ data }) => {
    heard.push(data)
    if (data === 'first') line.emit('message', 'third')
  })
  line.emit('message', 'first')
  line.emit('message', 'second')
  program.lagMs = 0
  await vi.advanceTimersByTimeAsync(1000)
  line.emit('message', 'fourth')
  await vi.advanceTimersByTimeAsync(1)
  expect(heard).toEqual(['first', 'second', 'third', 'fourth'])
})

test('the tabs of a browser hear each other', async () => {
  onTestFinished(simulate())
  const disk = new Disk()
  const [first, second] = ['anna1', 'anna2'].map((name) => new Program(name, disk, undefined, () => {}))
  const heard: unknown[] = []
  second!.run(() => {
    window.addEventListener('storage', ({ key, oldValue, newValue }) => heard.push([key, oldValue, newValue]))
    new BroadcastChannel('tabs').addEventListener('message', ({ data }) => heard.push(data))
  })
  first!.run(() => {
    localStorage.setItem('volume', '3')
    new BroadcastChannel('tabs').postMessage('hello')
  })
  await settle()
  expect(heard).toEqual([['volume', null, '3'], 'hello'])
})
