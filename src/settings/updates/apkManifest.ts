import { recordOf } from '@/core/json'

/** What the update host says of the newest package. */
export interface ApkManifest {
  version: string
  versionCode: number
  /** The package's file name. */
  apk: string
  /** Of the package, 64 lower-case hex digits. */
  sha256: string
  notes?: string
}

/** Its message is for the user. */
export class ManifestError extends Error {}

/** Rejects whatever breaks one rule: a package is only as sound as what names it. */
export function validateApkManifest(value: unknown): ApkManifest {
  const fields = recordOf(value)
  const { version, versionCode, notes } = fields
  if (
    typeof version !== 'string' ||
    !/^\d+\.\d+\.\d+$/.test(version) ||
    !(Number.isSafeInteger(versionCode) && Number(versionCode) > 0)
  )
    throw new ManifestError('неверная версия в манифесте обновления')
  const apk = fields.apk ?? fields.apkUniversal ?? fields.apkArm64
  if (apk !== `TremzorChat-${version}-release.apk`) throw new ManifestError('недопустимое имя APK в манифесте')
  const hashes = recordOf(fields.sha256)
  const sha256 = Object.hasOwn(hashes, apk) ? hashes[apk] : undefined
  if (typeof sha256 !== 'string' || !/^[\da-f]{64}$/i.test(sha256))
    throw new ManifestError('в манифесте нет корректной SHA256 для APK')
  return {
    version,
    versionCode: Number(versionCode),
    apk,
    sha256: sha256.toLowerCase(),
    ...(typeof notes === 'string' && { notes }),
  }
}
