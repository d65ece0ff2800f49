// Not built yet: the aircraft around Taiwan on the island map.

export function bindIslandAircraft(): void {}
