import { resolve } from 'node:path'
import type { Plugin } from 'vite'

interface Bundle {
  getModuleInfo(id: string): { importedIds: readonly string[] } | null
}

/** What loads one after the other until the chats stand there. */
const STAGES = {
  start: ['src/main.tsx'],
  'main-window': ['src/shell/wiring.ts', 'src/shell/main/MainWindow.tsx'],
}

/** For each module the first stage that needs it. What comes later isn't in it. */
function stagesOf(bundle: Bundle): Map<string, string> {
  const stages = new Map<string, string>()
  for (const [stage, files] of Object.entries(STAGES)) {
    const waiting = files.map((file) => resolve(file))
    for (let id = waiting.pop(); id !== undefined; id = waiting.pop()) {
      if (stages.has(id)) continue
      stages.set(id, stage)
      waiting.push(...(bundle.getModuleInfo(id)?.importedIds ?? []))
    }
  }
  for (const file of Object.values(STAGES).flat()) stages.delete(resolve(file)) // they keep files of their own
  return stages
}

/**
 * Puts each stage into one file. Left alone, the bundler makes one for each set of modules that some late part shares
 * with it: a hundred small ones, which compress badly.
 */
export const startFiles = (): Plugin => ({
  name: 'start-files',
  apply: 'build',
  config() {
    let stages: Map<string, string> | undefined
    const groups = Object.keys(STAGES).map((stage, index, all) => ({
      debugName: stage,
      priority: all.length - index, // what both need comes with the first
      name: (id: string, bundle: Bundle) => ((stages ??= stagesOf(bundle)).get(id) === stage ? stage : null),
    }))
    return { build: { rolldownOptions: { output: { codeSplitting: { groups } } } } }
  },
})
