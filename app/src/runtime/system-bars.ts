// Not built yet: the style of the phone's status bar and navigation bar.

export function syncSystemBars(): void {}
