import { Color } from 'three';
import {
  type BuildingClass,
  type ContextBuilding,
  chooseWindowStyle,
  classifyBuilding,
  deriveRandom,
  facadeSeed,
  type RoofMaterial,
  resolveRoofMaterial,
  type WindowStyle,
} from './classes';

export type FacadeColours = { walls: readonly number[]; trim: readonly number[]; glass: readonly number[] };

/** Colours by kind of facade. The shader's code is generated from these tables, too. */
export const facadePalettes: readonly FacadeColours[] = [
  {
    walls: [0xd9cdb5, 0xe1d9c8, 0xc8aa8c, 0xb87963, 0xc7c4bd, 0xc9c6b3],
    trim: [0xe1dfd4, 0x777c7e, 0xa09582],
    glass: [0x53666e, 0x607b85, 0x46565e],
  },
  {
    walls: [0xc2c9cc, 0xa8b9c1, 0xd1d0c9, 0x8d9da6, 0xc4bbae],
    trim: [0x5b6972, 0xb9c2c6, 0x858b8d],
    glass: [0x3b5968, 0x547584, 0x4b626b],
  },
  {
    walls: [0xc6cccc, 0xa6b4b8, 0xd7d8cf, 0xb4bcb1, 0xaabcc7],
    trim: [0x758188, 0xd1d3ca, 0x6b7774],
    glass: [0x506570, 0x637b81, 0x4b5d64],
  },
  { walls: [0xb9bfc0, 0xc4c7c4], trim: [0x919b9c], glass: [0x596466] },
  { walls: [0xffffff], trim: [0xffffff], glass: [0xffffff] },
];

export const roofPalettes = {
  concrete: [0x7e8383, 0x95938b, 0x888f8b, 0xaaa79d],
  metal: [0x6a7d86, 0x5b8193, 0x5d8275, 0x9c6a59, 0x89928e],
  tile: [0x9b6d57, 0x8c5d4b, 0x876c59],
} satisfies Record<RoofMaterial, readonly number[]>;

/**
 * Pattern with which the facade shader imitates a real roof: 1 pale strips, 2 dark and pale areas, 3 dark weathered
 * areas along the long edge, 4 grey concrete.
 */
export type RoofReviewProfile = 1 | 2 | 3 | 4;

/** Patterns of roofs beside Taoyuan's aprons, by the building's id. */
export const roofReviewProfiles: Readonly<Record<string, RoofReviewProfile>> = {
  'OSM-429086433': 4, // postal processing beside Terminal 1
  'OSM-429093279': 4, // customs beside Terminal 1
  // Cargo sheds and offices:
  'OSM-429086418': 3,
  'OSM-429086415': 4,
  'OSM-429086417': 4,
  'OSM-429086419': 4,
  'OSM-429086416': 1,
  'OSM-543271080': 2,
  'OSM-429086420': 3,
  'OSM-429086421': 3,
  'OSM-285658185': 2,
};

/** The colour of each kind of roof in `roofReviewProfiles` when it is too far away to show its pattern. */
const DISTANT_ROOF_COLOURS = {
  1: 0xa6a79c,
  2: 0x68756d,
  3: 0x4b514a,
  4: 0x888b82,
} satisfies Record<RoofReviewProfile, number>;
const LANDMARK_COLOUR = 0xdce0df;

export type FacadePalette = BuildingClass & {
  window: WindowStyle;
  roof_material: RoofMaterial | 'reserved';
  /** 0xRRGGBB */
  wall: number;
  roof: number;
  trim: number;
  glass: number;
};

/** Returns the colours that the facade shader gives to a building, for models that are drawn without this shader. */
export function computeFacadePalette(buildingOrId: ContextBuilding | string | number): FacadePalette {
  const building =
    typeof buildingOrId === 'object'
      ? buildingOrId
      : { id: buildingOrId, points: [], center: [0, 0] as [number, number] };
  const facade = classifyBuilding(building);
  if (facade.type === 'reserved-landmark') {
    const colours = { wall: LANDMARK_COLOUR, roof: LANDMARK_COLOUR, trim: LANDMARK_COLOUR, glass: LANDMARK_COLOUR };
    return { ...facade, window: 'none', roof_material: 'reserved', ...colours };
  }
  const roofMaterial = resolveRoofMaterial(building, facade);
  const seed = facadeSeed(building, roofMaterial);
  const wallSeed = deriveRandom(seed, 17);
  const roofSeed = deriveRandom(seed, 31);
  const trimSeed = deriveRandom(seed, 47);
  const glassSeed = deriveRandom(seed, 73);
  const { walls, trim, glass } = facadePalettes[facade.kind]!;

  const wall = pickColour(walls, wallSeed).multiplyScalar(0.9 + 0.18 * trimSeed);
  wall.r += (glassSeed - 0.5) * 0.012;
  wall.g += (glassSeed - 0.5) * 0.008;
  wall.b -= (glassSeed - 0.5) * 0.008;
  const shadeColour = (colour: Color, minBrightness: number, brightnessRange: number, seedFactor: number) =>
    colour.multiplyScalar(minBrightness + brightnessRange * deriveRandom(seed, seedFactor)).getHex();
  return {
    ...facade,
    window: chooseWindowStyle(building, facade, seed),
    roof_material: roofMaterial,
    wall: wall.getHex(),
    roof: shadeColour(pickColour(roofPalettes[roofMaterial], roofSeed), 0.88, 0.2, 109),
    trim: shadeColour(pickColour(trim, trimSeed), 0.93, 0.14, 151),
    glass: shadeColour(pickColour(glass, glassSeed), 0.94, 0.12, 193),
  };
}

/** Returns the colours for a model that is seen from a distance. */
export function pickFacadePalette(buildingOrId: ContextBuilding | string | number): FacadePalette {
  const palette = computeFacadePalette(buildingOrId);
  const id = typeof buildingOrId === 'object' ? buildingOrId.id : buildingOrId;
  const roofProfile = roofReviewProfiles[id];
  return roofProfile ? { ...palette, roof: DISTANT_ROOF_COLOURS[roofProfile] } : palette;
}

const pickColour = (colours: readonly number[], seed: number): Color =>
  new Color(colours[Math.min(colours.length - 1, Math.floor(seed * colours.length))]);
