/** Asks an Android phone for its microphone, and its camera with `video`; true when granted, and everywhere else. */
export function primeCallPermissions(_video: boolean): Promise<boolean> {
  return Promise.resolve(true)
}

/** Tells an Android phone whether a call uses its camera. */
export function notifyNativeCamera(_on: boolean): Promise<void> {
  return Promise.resolve()
}
