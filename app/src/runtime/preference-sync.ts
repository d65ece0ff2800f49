// Not built yet: the member's settings follow from device to device.

export function startMemberPreferenceSync(): void {}
