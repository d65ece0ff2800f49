// Not built yet: the words of an announcement that an onboard camera carries.
export function bindPovCaptionPanel(): { dispose(): void } {
  return { dispose() {} };
}
