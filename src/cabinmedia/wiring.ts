/** Plugs the voices, cameras and screens of cabins into the rest. */
export function wireCabinMedia(): void {}
