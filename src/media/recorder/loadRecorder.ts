/** The recorder of round video messages. */
export const loadRecorder = async () => (await import('@/media/recorder/VideoNoteRecorder')).VideoNoteRecorder
