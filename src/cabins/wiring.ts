/** Plugs the cabins into the rest. */
export function wireCabins(): void {}
