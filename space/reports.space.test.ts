import { statSync, truncateSync } from 'node:fs'
import { request } from 'node:http'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { ownSpace } from './ownSpace.ts'

test('reports, which anybody can send, never fill the disk', async () => {
  const space = await ownSpace()
  const report = () =>
    new Promise<number | undefined>((resolve, reject) => {
      const headers = { host: 'update.kavinta.test' }
      request({ port: space.port + 1, path: '/report', method: 'POST', headers }, ({ statusCode }) =>
        resolve(statusCode),
      )
        .once('error', reject)
        .end(JSON.stringify({ kind: 'manual' }))
    })
  expect(await report()).toBe(200)
  const file = join(space.folder, 'reports.txt')
  truncateSync(file, 100 * 1024 * 1024)
  expect(await report()).toBe(507)
  expect(statSync(file).size).toBe(100 * 1024 * 1024)
}, 60_000)
