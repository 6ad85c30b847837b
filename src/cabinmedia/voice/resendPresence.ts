import { mujiElement } from '@/cabinmedia/presence/cabinElement'
import { sendCabinPresence } from '@/cabinmedia/presence/sendCabinPresence'
import { enteredStay } from '@/cabinmedia/voice/currentStay'

/** Tells the room the user's signals again; only while he is in its voice. */
export async function resendPresence(): Promise<void> {
  const stay = enteredStay()
  if (stay && !stay.joining) await sendCabinPresence(stay.room, mujiElement(stay.room))
}
