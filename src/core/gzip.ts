import type { Bytes } from '@/core/bytes'

async function through(bytes: Bytes, stream: GenericTransformStream): Promise<Bytes> {
  return new Uint8Array(await new Response(new Blob([bytes]).stream().pipeThrough(stream)).arrayBuffer())
}

export const gzipBytes = (bytes: Bytes): Promise<Bytes> => through(bytes, new CompressionStream('gzip'))
/** Rejects when the bytes aren't whole. */
export const gunzipBytes = (bytes: Bytes): Promise<Bytes> => through(bytes, new DecompressionStream('gzip'))
