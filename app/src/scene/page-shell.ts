// Not built yet: the fixed header of the detail card and the settings page of the airport map.

export function wrapDetailShell(): { shell: HTMLElement; header: HTMLElement; dispose(): void } | undefined {
  return undefined;
}

export function placeSettingsButton(): { trigger: HTMLElement; page: HTMLElement } | undefined {
  return undefined;
}
