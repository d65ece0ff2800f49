import type { DeviceLoadState } from '../../runtime/native/device-load';
import type { DisplayMode } from '../../runtime/settings/display-settings';
import { clampLevel, type RenderProfile } from '../contracts/render-profile';

/** Maximum frame rates and pixel ratios for the four levels of the device's load, from none to the highest. */
const FPS_CAPS = { auto: [null, null, 30, 15], quality: [null, 30, 30, 15] } as const;
const PIXEL_RATIOS = { auto: [1.5, 1, 0.75, 0.75], quality: [2, 2, 2, 2] } as const;

/**
 * Limits frame rate and pixel ratio by the device's load, and at the highest load most of the detail as well. Only the
 * native app reports that load, browsers do not.
 */
export function applyDeviceLoadCaps(
  profile: RenderProfile,
  { level: reportedHeat = 0, lowPower = false, mode = 'auto' }: Partial<DeviceLoadState> & { mode?: DisplayMode } = {},
): RenderProfile {
  const heatLevel = clampLevel(reportedHeat);
  const loadLevel = Math.max(lowPower ? 1 : 0, heatLevel);
  const maxFps = FPS_CAPS[mode][loadLevel]!;
  const capped: RenderProfile = {
    ...profile,
    pixelRatio: PIXEL_RATIOS[mode][loadLevel]!,
    fps: maxFps,
    targetFPS: maxFps ?? profile.targetFPS,
    powerProtection: powerProtectionText(heatLevel > 0, lowPower),
  };
  if (loadLevel < 3) return capped;
  return {
    ...capped,
    shadows: false,
    effects: 'low',
    detailScale: Math.min(profile.detailScale, 0.22),
    detailCulling: true,
    contextDistance: 2000,
    detailInterval: 250,
  };
}

function powerProtectionText(isHot: boolean, lowPower: boolean): string | undefined {
  if (isHot) return lowPower ? '溫度與低耗電保護' : '溫度保護';
  return lowPower ? '低耗電保護' : undefined;
}
