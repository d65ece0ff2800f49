// Not built yet: the device's load level, for the scene's quality.

export type DeviceLoadState = { level: number; lowPower: boolean };

export async function installDeviceLoadBridge(): Promise<void> {}
