/** What a caught value says. */
export const errorText = (error: unknown): string => (error instanceof Error ? error.message : String(error))
