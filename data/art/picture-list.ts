/*
 * Fixes the path and pixel size of each photograph, so that code that makes a picture and code
 * that looks for it agree on both. Small functions build a `Picture` from a scene or an airport
 * and a light, and `pictures` calls them for the combinations in use.
 */
import { AIRPORT_CODES, type AirportCode } from '../../app/src/core/capabilities';

export type PictureSize = { width: number; height: number };
export type Picture = PictureSize & { path: string };

/**
 * The list below takes two pictures from each name here, so a new scene needs no other change in
 * the list.
 */
export const LOADING_SCENES = ['metro', 'check-in', 'duty-free', 'gate', 'cockpit', 'tower', 'spotters'] as const;
export type LoadingScene = (typeof LOADING_SCENES)[number];

const LANDSCAPE = { width: 1600, height: 900 };
const PORTRAIT = { width: 1080, height: 1920 };
const PNG_PORTRAIT = { width: 720, height: 1280 }; // the only portrait that the pages request as PNG
// background of the cards on the island map, which are 190 px high on a phone
const BACKDROP = { width: 960, height: 480 };
const TILE = { width: 720, height: 480 }; // pages show two of these side by side on a phone
const HERO = { width: 1179, height: 768 };
const TRAIN = { width: 1200, height: 360 };

export const loadingPicture = (scene: LoadingScene, shape: 'landscape' | 'portrait'): Picture => {
  // The gate in portrait gives `loading/gate-portrait.png` at 720 × 1280, while the gate in
  // landscape stays `loading/gate-landscape.webp` at 1600 × 900.
  const isPng = scene === 'gate' && shape === 'portrait';
  const portrait = isPng ? PNG_PORTRAIT : PORTRAIT;
  const size = shape === 'landscape' ? LANDSCAPE : portrait;
  return { path: `loading/${scene}-${shape}.${isPng ? 'png' : 'webp'}`, ...size };
};
/**
 * Keep the light's name in the path: `drawPlaceholders` looks for "night" there to choose dark
 * colours.
 */
export const backdropPicture = (icao: AirportCode, light: 'day' | 'night'): Picture => ({
  path: `home-airports/${icao}-${light}.png`,
  ...BACKDROP,
});
export const tilePicture = (icao: AirportCode, light: 'day' | 'night'): Picture => ({
  path: `app-home-cards/${icao}-${light}.webp`,
  ...TILE,
});
export const tripsHero = (light: 'day' | 'sunset' | 'night'): Picture => ({
  path: `app-trips-hero/${light}.webp`,
  ...HERO,
});
export const homeHero: Picture = { path: 'app-home-hero/787-forward-side.webp', ...HERO };
export const expressTrain: Picture = { path: 'app-transport-art/airport-express.webp', ...TRAIN };

/** All photographs that the pages use. */
export const pictures: readonly Picture[] = [
  ...LOADING_SCENES.flatMap((scene) => [loadingPicture(scene, 'landscape'), loadingPicture(scene, 'portrait')]),
  ...AIRPORT_CODES.flatMap((icao) =>
    (['day', 'night'] as const).flatMap((light) => [backdropPicture(icao, light), tilePicture(icao, light)]),
  ),
  ...(['day', 'sunset', 'night'] as const).map(tripsHero),
  homeHero,
  expressTrain,
];
