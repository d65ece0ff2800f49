// Not built yet: places the tool panels clear of the bars around them.

export function layoutToolPanels(): void {}
