const errorRecord = ({ name, message, stack }: Error) => ({ name, message, stack })

function streamRecord(stream: MediaStream) {
  const settingsOf = (track: MediaStreamTrack) => {
    try {
      return track.getSettings()
    } catch {
      return {}
    }
  }
  const tracks = stream.getTracks().map((track) => {
    const { kind, id, label, enabled, muted, readyState } = track
    return { kind, id, label, enabled, muted, readyState, settings: settingsOf(track) }
  })
  return { type: 'MediaStream', id: stream.id, active: stream.active, tracks }
}

function connectionRecord(connection: RTCPeerConnection) {
  const { connectionState, iceConnectionState, iceGatheringState, signalingState } = connection
  return { type: 'RTCPeerConnection', connectionState, iceConnectionState, iceGatheringState, signalingState }
}

/**
 * What JSON would make of a value, without writing out its texts: a logged stanza can be long.
 * Throws on a cycle.
 */
function jsonCopy(value: unknown, key: string, parents: readonly object[]): unknown {
  if (typeof value === 'bigint') return value.toString()
  if (typeof value === 'number') return Number.isFinite(value) ? value : null
  if (typeof value === 'function' || typeof value === 'symbol') return undefined
  if (!value || typeof value !== 'object') return value
  if (value instanceof Error) return errorRecord(value)
  if (value instanceof ArrayBuffer) return `ArrayBuffer(${value.byteLength})`
  if (ArrayBuffer.isView(value)) return `${value.constructor.name}(${value.byteLength})`
  if (parents.includes(value)) throw new TypeError('cyclic value')
  const path = [...parents, value]
  if ('toJSON' in value && typeof value.toJSON === 'function') return jsonCopy(value.toJSON(key), key, path)
  if (Array.isArray(value)) return value.map((member, index) => jsonCopy(member, String(index), path) ?? null)
  const members = Object.entries(value)
    .map(([name, member]) => [name, jsonCopy(member, name, path)] as const)
    .filter(([, member]) => member !== undefined)
  return Object.fromEntries(members)
}

/** The text form of anything, also of what has none. */
export function plainText(value: unknown): string {
  try {
    return String(value)
  } catch {
    return Object.prototype.toString.call(value)
  }
}

/** Turns anything into plain data that JSON can hold. Never raises. */
export function serializeLogData(value: unknown): unknown {
  if (value === undefined || value === null || typeof value === 'number') return value
  try {
    if (typeof MediaStream !== 'undefined' && value instanceof MediaStream) return streamRecord(value)
    if (typeof RTCPeerConnection !== 'undefined' && value instanceof RTCPeerConnection) return connectionRecord(value)
    return jsonCopy(value, '', [])
  } catch {
    return plainText(value)
  }
}
