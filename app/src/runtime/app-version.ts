// Not built yet: the app's version in the footer and in the settings.

export async function applyAppVersion(_options: { scene?: boolean } = {}): Promise<void> {}
