// Not built yet: choosers that open as bottom sheets. Until then a select opens the platform's own list.

export function installSelectSheets(): void {}
