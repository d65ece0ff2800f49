// Not built yet: room for open panels on small screens.
export function bindSmallScreenPanelInsets(): { dispose(): void } {
  return { dispose() {} };
}
