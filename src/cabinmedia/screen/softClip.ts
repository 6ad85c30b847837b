const POINTS = 4097
/** Up to here sound passes unchanged. */
const KNEE = 0.8
const ROOM = 0.15

/** 0 to 2: twice as loud as it comes. */
export const clampElementVolume = (volume: number): number =>
  Number.isFinite(volume) ? Math.min(2, Math.max(0, volume)) : 1

/** For a wave shaper whose input of -1 to 1 stands for -2 to 2: peaks bend towards 0.95 instead of breaking. */
export function softClipCurve(): Float32Array<ArrayBuffer> {
  return Float32Array.from({ length: POINTS }, (_, at) => {
    const x = ((at / (POINTS - 1)) * 2 - 1) * 2
    const size = Math.abs(x)
    return size <= KNEE ? x : Math.sign(x) * (KNEE + ROOM * Math.tanh((size - KNEE) / ROOM))
  })
}
