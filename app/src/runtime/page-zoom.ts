// Not built yet: keeps the page itself from zooming.

export function bindPageZoom(): { dispose(): void } {
  return { dispose() {} };
}
