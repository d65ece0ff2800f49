// Not built yet: the carousel of airport cards. It scrolls, but nothing follows it.

export function bindAirportCards(): { dispose(): void } | undefined {
  return undefined;
}
export function bindCardHaptics(): void {}
