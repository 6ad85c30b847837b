/** Keeps the place of the bar that leads back into a room of the household. */
export const InRoomBarStub = (_place: { onOpen: () => void }) => null
