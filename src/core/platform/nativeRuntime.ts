/** What the Android shell puts on the page: its plugins, each an object of asynchronous calls. */
export interface NativeRuntime {
  platform: string
  plugins: Record<string, object | undefined>
  /** Whether the runtime prints every plugin call with its arguments. */
  logsCalls?: boolean
}

declare global {
  interface Window {
    tremzorNative?: NativeRuntime
  }
}

const runtime = () => (typeof window === 'undefined' ? undefined : window.tremzorNative)

/** Whether the page runs inside a native app, not in a browser or the desktop shell. */
export const isNativeApp = (): boolean => runtime() !== undefined

export const isNativeAndroid = (): boolean => runtime()?.platform === 'android'

/** A plugin of the native app by its name; the caller declares the calls that it makes. */
export function nativePlugin<P extends object>(name: string): P | undefined {
  return runtime()?.plugins[name] as P | undefined
}

/** Called before secrets go through a plugin. */
export function stopPluginCallLog(): void {
  const native = runtime()
  if (native) native.logsCalls = false
}
