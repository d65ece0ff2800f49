// Not built yet: the drawn relief under the island map. The map's own layers show.

export function bindHomeRelief(): void {}
