/** The largest file that goes directly from device to device, 20 GiB. */
export const P2P_MAX_FILE_BYTES = 20 * 1024 ** 3
/** One frame of it. */
export const P2P_CHUNK_BYTES = 64 * 1024
export const P2P_FILE_NS = 'urn:tremzor:p2p-file:0'
/** Then an offer that nobody took is over. */
export const P2P_OFFER_MS = 10 * 60_000
