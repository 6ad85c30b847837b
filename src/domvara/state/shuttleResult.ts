/** What every action answers; the message is for the user. */
export type ShuttleResult = { ok: true } | { ok: false; message: string }

export const DONE: ShuttleResult = { ok: true }
export const refused = (message: string): ShuttleResult => ({ ok: false, message })

export const NOT_ACTIVE = refused('Runtime Domvara не активен.')
export const NEED_HIGHER_ROLE = refused('Для этого нужна роль повыше: её даёт владелец семьи.')
export const ONLY_DJ = refused('Плеером управляет только тремзор каюты.')

/** The change stays in effect either way. */
export const savedOr = async (saved: Promise<boolean>, message: string): Promise<ShuttleResult> =>
  (await saved) ? DONE : refused(message)
