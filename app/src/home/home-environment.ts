// Not built yet: sun and weather of the board's airport, and the map's clock.

export function bindHomeEnvironment(): void {}
