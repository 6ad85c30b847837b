import { isNativeAndroid } from '@/core/platform/nativeRuntime'
import { sanitizeFileName } from '@/core/platform/safeFileName'
import { memorySink, pickedFileSink, privateFileSink } from '@/media/transfer/pageSinks'
import { type OpenedSink, type SinkRequest, wholeFileSink } from '@/media/transfer/saveSink'
import { androidSink, desktopSink } from '@/media/transfer/shellSinks'

const openPageSink = async (file: SinkRequest): Promise<OpenedSink> =>
  (await pickedFileSink(file)) ?? (await privateFileSink(file)) ?? memorySink(file)

/** Opens a file for what is about to arrive, in the best place that this device has. */
export async function openSaveSink(request: SinkRequest): Promise<OpenedSink> {
  const file = { ...request, fileName: sanitizeFileName(request.fileName) }
  const opened = (await desktopSink(file)) ?? (await (isNativeAndroid() ? androidSink : openPageSink)(file))
  return opened.ok ? { ok: true, sink: wholeFileSink(opened.sink) } : opened
}
