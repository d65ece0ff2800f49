// Not built yet: the chime of the loading screen and its switch.

export function bindEntrySound(): { dispose(): void } {
  return { dispose() {} };
}

export function playLoadingSound(): { dispose(): void } {
  return { dispose() {} };
}
