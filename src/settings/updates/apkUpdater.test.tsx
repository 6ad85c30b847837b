import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { isInCall } from '@/calls/engineDoor'
import type * as apkUpdater from '@/settings/updates/apkUpdater'
import { validateApkManifest } from '@/settings/updates/apkManifest'

vi.mock('@/calls/engineDoor', () => ({ isInCall: vi.fn(() => false) }))

const manifestOf = (version: string, versionCode = 155, hash = 'a') => ({
  version,
  versionCode,
  apk: `TremzorChat-${version}-release.apk`,
  sha256: { [`TremzorChat-${version}-release.apk`]: hash.repeat(64) },
})

test.each([
  [{ version: '0.6' }, 'неверная версия в манифесте обновления'],
  [{ versionCode: 0 }, 'неверная версия в манифесте обновления'],
  [{ versionCode: 1.5 }, 'неверная версия в манифесте обновления'],
  [{ apk: 'TremzorChat-0.6.55-release.apk' }, 'недопустимое имя APK в манифесте'],
  [{ apk: '../TremzorChat-0.6.56-release.apk' }, 'недопустимое имя APK в манифесте'],
  [manifestOf('0.6.56', 155, 'g'), 'в манифесте нет корректной SHA256 для APK'],
])('a manifest with %o is refused', (fields, reason) => {
  expect(() => validateApkManifest({ ...manifestOf('0.6.56'), ...fields })).toThrow(reason)
})

let offered: object
const plugin = {
  httpGet: vi.fn(() => Promise.resolve({ body: JSON.stringify(offered) })),
  download: vi.fn(({ url }: { url: string }) => Promise.resolve({ path: `/files/${url.split('/').at(-1)}`, bytes: 1 })),
  install: vi.fn((_file: { path: string }): Promise<unknown> => Promise.resolve()),
  addListener: vi.fn(() => Promise.resolve()),
}
let updater: typeof apkUpdater

beforeEach(async () => {
  vi.useFakeTimers()
  vi.resetModules()
  vi.clearAllMocks()
  window.tremzorNative = { platform: 'android', plugins: { ApkInstaller: plugin } }
  updater = await import('@/settings/updates/apkUpdater')
  offered = manifestOf('0.6.56')
})
afterEach(() => {
  delete window.tremzorNative
  vi.useRealTimers()
})

test('what is installed is what is offered now', async () => {
  await updater.checkApkUpdate()
  expect(updater.getApkUpdateState()).toMatchObject({ status: 'available', version: '0.6.56' })
  await updater.downloadApkUpdate()
  offered = manifestOf('0.6.57', 156)
  await updater.checkApkUpdate()
  expect(updater.getApkUpdateState()).toMatchObject({ status: 'available', version: '0.6.57' })
  await updater.downloadApkUpdate()
  await updater.installApkUpdate()
  expect(plugin.install.mock.calls).toEqual([[{ path: '/files/TremzorChat-0.6.57-release.apk' }]])

  offered = manifestOf('0.6.57', 156, 'b') // the same version, built anew
  await updater.checkApkUpdate()
  expect(updater.getApkUpdateState().status).toBe('available')
})

test('a package that fails its check is never installed', async () => {
  plugin.download.mockRejectedValueOnce(new Error('update_download_unverified'))
  await updater.downloadApkUpdate()
  expect(updater.getApkUpdateState().message).toMatch(/^Не удалось скачать: .*Докачаем сами, когда будет Wi-Fi$/)
  expect(await updater.installApkUpdate()).toEqual({ ok: false, error: 'APK ещё не скачан' })

  await updater.downloadApkUpdate()
  plugin.install.mockRejectedValueOnce(new Error('update_download_unverified'))
  await updater.installApkUpdate()
  expect(updater.getApkUpdateState().status).toBe('available')
  await updater.installApkUpdate()
  expect(plugin.install).toHaveBeenCalledOnce()
})

test('a call goes on, and the way to the settings is offered once', async () => {
  await updater.downloadApkUpdate()
  vi.mocked(isInCall).mockReturnValueOnce(true)
  expect((await updater.installApkUpdate()).error).toContain('никогда во время звонка')
  expect(updater.getApkUpdateState().status).toBe('ready')

  updater.startApkUpdater()
  plugin.install.mockRejectedValue(new Error('need_install_permission'))
  await updater.installApkUpdate()
  expect(updater.getApkUpdateState().message).toContain('разрешить установку')
  const comeBack = async () => {
    document.dispatchEvent(new Event('visibilitychange'))
    await vi.advanceTimersByTimeAsync(10)
  }
  await comeBack()
  await comeBack()
  expect(plugin.install).toHaveBeenCalledTimes(2)
})

test('failed checks wait longer each time', async () => {
  vi.spyOn(Math, 'random').mockReturnValue(0)
  plugin.httpGet.mockRejectedValueOnce(new Error('Failed to fetch'))
  await updater.checkApkUpdate()
  expect(updater.getApkUpdateState().message).toBe('Сервер обновлений недоступен. Повторим сами через 1 мин')
  offered = { version: 'x' }
  await updater.checkApkUpdate()
  expect(updater.getApkUpdateState().message).toBe(
    'Сервер обновлений недоступен: неверная версия в манифесте обновления. Повторим сами через 1 мин',
  )
  const checksAfter = async (minutes: number) => {
    plugin.httpGet.mockClear()
    await vi.advanceTimersByTimeAsync(minutes * 60_000)
    return plugin.httpGet.mock.calls.length
  }
  expect([await checksAfter(1), await checksAfter(1), await checksAfter(1), await checksAfter(4)]).toEqual([1, 0, 1, 0])
  vi.restoreAllMocks()
})
