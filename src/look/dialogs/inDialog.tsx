import type { ComponentProps, ReactNode } from 'react'
import { Dialog } from '@/look/dialogs/Dialog'

/** The frame of a `Late` that opens as a dialog: holds its words while it comes, or when it doesn't. */
export const inDialog = (dialog: Omit<ComponentProps<typeof Dialog>, 'children'>) => (words: ReactNode) => (
  <Dialog {...dialog}>{words}</Dialog>
)
