import { showToast } from '@/core/notify/toast'
import { getDeskState } from '@/link/desk/deskState'
import { sendLinkFile } from '@/link/desk/sendFile'
import { setLinkVoice } from '@/link/desk/voice'

/** Shows what went wrong, if anything did. */
export async function reportProblem(result: Promise<string | null>): Promise<void> {
  const problem = await result
  if (problem) showToast(problem)
}

export const toggleVoice = (): void => void reportProblem(setLinkVoice(!getDeskState().micOn))

export function sendFiles(files: Iterable<File>): void {
  if (getDeskState().trusted) return
  for (const file of files) void reportProblem(sendLinkFile(file))
}
