import type { ReactNode } from 'react'

const share = (
  <>
    <rect x="18" y="22" width="28" height="32" rx="6" />
    <path d="M32 8v28M22 18 32 8l10 10" />
  </>
)
const home = (
  <>
    <rect x="12" y="12" width="40" height="40" rx="10" />
    <path d="M22 36V26l10-8 10 8v10" />
  </>
)
const plus = (
  <>
    <circle cx="32" cy="32" r="22" />
    <path d="M32 20v24M20 32h24" />
  </>
)
const safari = (
  <>
    <circle cx="32" cy="32" r="22" />
    <path d="m32 12 8 28-8-4-8 4z" fill="currentColor" stroke="none" opacity="0.9" />
  </>
)
const GLYPHS = { share, home, plus, safari } satisfies Record<string, ReactNode>

export type CoachIcon = keyof typeof GLYPHS

/** What the user looks for on his phone. */
export const CoachArt = ({ icon }: { icon: CoachIcon }) => (
  <svg width="72" height="72" viewBox="0 0 64 64" fill="none" stroke="currentColor" strokeWidth="3" aria-hidden>
    {GLYPHS[icon]}
  </svg>
)
