import type { DisplayMode } from '../../runtime/settings/display-settings';

/** How shadows of the sun are drawn. */
export type ShadowProfile = {
  style: 'soft' | 'hard';
  /** Width and height of the shadow map, texels. */
  mapSize: number;
  /** Shadow updates per second while an aircraft moves near the camera. */
  updateHz: number;
  /** Shadow updates per second otherwise. */
  staticHz: number;
  /** Maximum distance of shadows from the point that the camera looks at, metres. */
  maxRadius: number;
  /** Whether mapped city buildings cast shadows. */
  cityCasters: boolean;
};

/** Settings by which the whole scene is rendered. Changes replace the object, its members never change. */
export type RenderProfile = {
  /** Maximum frame rate, or null for the display's own. */
  fps: number | null;
  /** Frame rate that the device should reach. Detail is reduced if it does not. */
  targetFPS?: number;
  /** Pixels of the canvas per CSS pixel, in each direction. */
  pixelRatio: number;
  /** Maximum number of pixels of the canvas. */
  maxPixels?: number;
  shadows: boolean;
  shadowProfile: ShadowProfile;
  effects: 'high' | 'medium' | 'low';
  /** Factor for the distances up to which detailed objects are drawn. */
  detailScale: number;
  /** False draws detailed objects at any distance. True by default. */
  detailCulling?: boolean;
  /** Maximum distance at which the mapped buildings around the airport are drawn, metres. */
  contextDistance?: number;
  /** Minimum time between two checks of which objects are too far away to be drawn, ms. */
  detailInterval?: number;
  /** Maximum distance from the camera's target at which anything around the airport is drawn, metres. */
  surroundingsDistance?: number;
  /** Text that says why the frame rate is limited: the device is hot, or saves power. */
  powerProtection?: string;
};

export type RenderProfileOptions = {
  /** The device's `devicePixelRatio`. */
  pixelRatio?: number;
  /** Whether the user mainly points with a finger. */
  coarse?: boolean;
  /** Level of detail, from 0 (most) to 3 (least). */
  level?: number;
  /** Size of the canvas, CSS pixels. */
  width?: number;
  height?: number;
};

const TARGET_FPS = 60;
/** Minimum for `pixelRatio`. With fewer pixels, labels and markings are illegible. */
const MIN_PIXEL_RATIO = 0.75;
/**
 * Maximum distance of the surroundings. It is this large for phones: on a narrow screen, the first view must be taken
 * from three times as far away to show the whole airport.
 */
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

/** Returns the settings for a display mode and a level of detail on this device. */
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

  const settings = AUTO_LEVELS[clampLevel(level)]!;
  const pointer = coarse ? 'coarse' : 'fine';
  const area = width > 0 && height > 0 ? width * height : 0;
  const maxRatioForPixels = area > 0 ? Math.sqrt(settings.maxPixels / area) : Infinity;
  const ratio = Math.max(
    Math.min(deviceRatio, settings.pixelRatio[pointer], maxRatioForPixels),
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
  return mode === 'quality' ? QUALITY_SHADOWS : AUTO_LEVELS[clampLevel(level)]!.shadows;
}

export type DeviceHardware = { hardwareConcurrency?: number; deviceMemory?: number };

/**
 * Returns the highest level of detail that a device can reach, from 0 (most) to 2. If the browser does not reveal the
 * device's threads or memory, this is 2.
 */
export function deviceLevelOf({
  hardwareConcurrency,
  deviceMemory,
  coarse: pointsWithFinger = false,
}: DeviceHardware & { coarse?: boolean }): 0 | 1 | 2 {
  const [strongest, medium, weakest] = [0, 1, 2] as const;
  const threads = Number(hardwareConcurrency) || 0;
  const memoryGb = Number(deviceMemory) || 0;
  if (threads >= 12 && memoryGb >= 8) return pointsWithFinger ? medium : strongest;
  if (threads >= 8 && memoryGb >= 4) return pointsWithFinger ? weakest : medium;
  return weakest;
}

/** Rounds a level towards 0 and limits it to 0–3. Anything that is not a number becomes 0. */
export function clampLevel(level: unknown): number {
  return Math.min(3, Math.max(0, Math.trunc(Number(level)) || 0));
}
