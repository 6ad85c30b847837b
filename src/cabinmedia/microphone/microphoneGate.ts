type Gate = (room: string) => boolean

let gate: Gate | null = null

/** Whoever moderates a cabin decides who may speak there; null: everybody may. */
export const keepMicrophoneGate = (next: Gate | null): void => void (gate = next)
export const mayUseMicrophone = (room: string): boolean => gate?.(room) ?? true
