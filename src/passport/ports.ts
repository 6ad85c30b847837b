import type { ReactNode } from 'react'
import { port } from '@/core/ports'

/* Places for what higher folders bring to the passport. `shell/wiring.ts` connects them before anything is drawn. */

/** The button that opens the spoken assistant. */
export const AssistantLauncher = port((_form: { variant: 'hero' }): ReactNode => null)
