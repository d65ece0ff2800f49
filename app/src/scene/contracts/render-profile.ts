import type { DisplayMode } from '../../runtime/settings/display-settings';

/** How the sun's shadows are drawn. */
export type ShadowProfile = {
  style: 'soft' | 'hard';
  /** Edge of the shadow map, texels. */
  mapSize: number;
  /** Redraws a second while an aircraft moves near the camera. */
  updateHz: number;
  /** Redraws a second otherwise. */
  staticHz: number;
  /** How far from the view's focus shadows reach at most, metres. */
  maxRadius: number;
  /** Whether mapped city buildings cast shadows. */
  cityCasters: boolean;
};

/** What the whole scene renders with at one moment. It is replaced as a whole and never changed. */
export type RenderProfile = {
  /** Cap on the frame rate; none for the display's own rate. */
  fps: number | null;
  /** The frame rate that the measurements are held against. */
  targetFPS?: number;
  pixelRatio: number;
  /** Budget of the drawing buffer. */
  maxPixels?: number;
  shadows: boolean;
  shadowProfile: ShadowProfile;
  effects: 'high' | 'medium' | 'low';
  /** Factor on the view distances of detailed objects. */
  detailScale: number;
  /** False keeps far detail visible; absent counts as on. */
  detailCulling?: boolean;
  /** How far context buildings are seen, metres. */
  contextDistance?: number;
  /** Least time between two culling passes, ms. */
  detailInterval?: number;
  /** How far the surroundings are seen, metres. */
  surroundingsDistance?: number;
  /** What protects the device now, in words. */
  powerProtection?: string;
};

export type RenderProfileOptions = {
  /** The device's own ratio. */
  pixelRatio?: number;
  /** Whether the primary pointer is a finger. */
  coarse?: boolean;
  /** 0 (richest) to 3 (lightest) */
  level?: number;
  /** Drawing size, CSS pixels. */
  width?: number;
  height?: number;
};

const TARGET_FPS = 60;
/** Below this share of the device's pixels, names and markings can no longer be read. */
const MIN_PIXEL_RATIO = 0.75;
/** A phone's first picture is taken from three times as far away as a wide screen's, and shows all that lies around. */
const SURROUNDINGS_M = 18_000;

type PointerChoice<Value> = { fine: Value; coarse: Value };
type AutoLevel = {
  pixelRatio: PointerChoice<number>;
  maxPixels: number;
  detailScale: PointerChoice<number>;
  effects: PointerChoice<RenderProfile['effects']>;
  detailInterval: number;
  shadows: ShadowProfile;
};

const QUALITY_SHADOWS: ShadowProfile = {
  style: 'soft',
  mapSize: 2048,
  updateHz: 30,
  staticHz: 15,
  maxRadius: 8500,
  cityCasters: true,
};

const AUTO_LEVELS: readonly AutoLevel[] = [
  {
    pixelRatio: { fine: 1.1, coarse: 1 },
    maxPixels: 2_000_000,
    detailScale: { fine: 0.75, coarse: 0.6 },
    effects: { fine: 'medium', coarse: 'low' },
    detailInterval: 140,
    shadows: { style: 'soft', mapSize: 1536, updateHz: 20, staticHz: 12, maxRadius: 2400, cityCasters: false },
  },
  {
    pixelRatio: { fine: 1, coarse: 0.9 },
    maxPixels: 1_600_000,
    detailScale: { fine: 0.6, coarse: 0.5 },
    effects: { fine: 'low', coarse: 'low' },
    detailInterval: 140,
    shadows: { style: 'soft', mapSize: 1024, updateHz: 15, staticHz: 10, maxRadius: 2000, cityCasters: false },
  },
  {
    pixelRatio: { fine: 0.8, coarse: 0.75 },
    maxPixels: 1_200_000,
    detailScale: { fine: 0.45, coarse: 0.4 },
    effects: { fine: 'low', coarse: 'low' },
    detailInterval: 200,
    shadows: { style: 'soft', mapSize: 1024, updateHz: 12, staticHz: 8, maxRadius: 1400, cityCasters: false },
  },
  {
    pixelRatio: { fine: 0.65, coarse: 0.6 },
    maxPixels: 850_000,
    detailScale: { fine: 0.32, coarse: 0.3 },
    effects: { fine: 'low', coarse: 'low' },
    detailInterval: 200,
    shadows: { style: 'soft', mapSize: 1024, updateHz: 8, staticHz: 6, maxRadius: 1000, cityCasters: false },
  },
];

/** The concrete settings of a display mode on this device, at a level of detail. */
export function renderProfileFor(
  mode: DisplayMode,
  { pixelRatio = 1, coarse = false, level = 2, width = 0, height = 0 }: RenderProfileOptions = {},
): RenderProfile {
  const deviceRatio = pixelRatio > 0 ? pixelRatio : 1;
  const shadowProfile = shadowProfileFor(mode, level);
  if (mode === 'quality') {
    return {
      fps: null,
      pixelRatio: deviceRatio,
      shadows: true,
      shadowProfile,
      effects: 'high',
      detailScale: 1,
      detailCulling: false,
    };
  }

  const settings = AUTO_LEVELS[levelIndex(level)]!;
  const pointer = coarse ? 'coarse' : 'fine';
  const area = width > 0 && height > 0 ? width * height : 0;
  const affordable = area > 0 ? Math.sqrt(settings.maxPixels / area) : Infinity;
  const ratio = Math.max(
    Math.min(deviceRatio, settings.pixelRatio[pointer], affordable),
    Math.min(deviceRatio, MIN_PIXEL_RATIO),
  );
  return {
    fps: null,
    targetFPS: TARGET_FPS,
    pixelRatio: ratio,
    maxPixels: Math.max(settings.maxPixels, area * ratio ** 2),
    shadows: true,
    shadowProfile,
    effects: settings.effects[pointer],
    detailScale: settings.detailScale[pointer],
    contextDistance: SURROUNDINGS_M,
    detailInterval: settings.detailInterval,
    surroundingsDistance: SURROUNDINGS_M,
  };
}

export function shadowProfileFor(mode: DisplayMode, level: number): ShadowProfile {
  return mode === 'quality' ? QUALITY_SHADOWS : AUTO_LEVELS[levelIndex(level)]!.shadows;
}

export type DeviceHardware = { hardwareConcurrency?: number; deviceMemory?: number };

/** The richest level that a device may reach: 0 (strongest) to 2. Figures that the browser hides count as 0. */
export function deviceLevelOf({
  hardwareConcurrency,
  deviceMemory,
  coarse = false,
}: DeviceHardware & { coarse?: boolean }): 0 | 1 | 2 {
  const threads = Number(hardwareConcurrency) || 0;
  const memoryGb = Number(deviceMemory) || 0;
  if (threads >= 12 && memoryGb >= 8) return coarse ? 1 : 0;
  return !coarse && threads >= 8 && memoryGb >= 4 ? 1 : 2;
}

/** A whole level from 0 to 3; what is no number counts as 0. */
export function levelIndex(level: unknown): number {
  return Math.min(3, Math.max(0, Math.trunc(Number(level)) || 0));
}
