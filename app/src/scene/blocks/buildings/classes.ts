import type { PlanPoint, Polyline } from '../../../core/plan';
import { type FootprintRing, footprintArea } from './footprints';

/** A mapped building of an airport's surroundings. */
export type ContextBuilding = {
  id: string | number;
  points: Polyline;
  center: PlanPoint;
  height?: number;
  tags?: Record<string, string>;
  building?: string;
  building_type?: string;
  use?: string;
  /** Decides when the windows are lit: a value of `LIGHTING_USE`. */
  lighting_use?: number;
  roof_material?: string;
  osm_id?: string;
  source_way?: string | number;
  source?: { way?: string | number };
  /** Set for buildings that have a detailed model. */
  landmarkReview?: Record<string, unknown>;
  opacity?: number;
  selection_id?: string;
};

/** Uses of buildings that differ in the hours when windows are lit. */
export const LIGHTING_USE = { home: 0, office: 1, shop: 2, hotel: 3, neverLit: 4 } as const;

/** Types of facades. A type's index is its `kind`. */
const facadeTypes = ['residential', 'office', 'industrial', 'infrastructure', 'reserved-landmark'] as const;
const KIND = { residential: 0, office: 1, industrial: 2, infrastructure: 3, landmark: 4 } as const;
export type FacadeKind = 0 | 1 | 2 | 3 | 4;
export type BuildingClass = { kind: FacadeKind; type: (typeof facadeTypes)[number]; basis: ClassBasis };
/** Why a building has its class. The last value means that its use was guessed. */
export type ClassBasis =
  | 'reserved-landmark'
  | 'source-infrastructure'
  | 'source-historic-or-museum'
  | 'source-special-structure'
  | 'uncertain-round-structure'
  | 'source-building'
  | 'unverified-no-windows'
  | 'source-tag'
  | 'illustrative-inference';
export type WindowStyle = 'none' | 'full-height' | 'grille' | 'standard';
/** Roof materials. The shader knows them by their index in this list. */
export const roofMaterials = ['concrete', 'metal', 'tile'] as const;
export type RoofMaterial = (typeof roofMaterials)[number];

/** Assumed for buildings without a height in the data. */
const UNKNOWN_HEIGHT_M = 9;

const TANKS_AND_CHIMNEYS = /storage_tank|reservoir|water_tank|silo|chimney|gasometer|cooling_tower/;
const POWER_FACILITIES = /substation|transformer/;
const WITHOUT_WINDOWS = splitWords(`greenhouse shed garage garages roof hut farm_auxiliary outbuilding service parking
  grandstand stadium temple religious church toilets`);
const WITH_WINDOWS =
  splitWords(`yes apartments residential house detached semidetached_house terrace dormitory hotel motel
  commercial office retail public government civic school university college kindergarten hospital clinic fire_station
  police restaurant library supermarket sports_centre sports_hall industrial warehouse factory manufacture
  manufacturing hangar depot bungalow cabin`);
const KIND_OF_TYPE = new Map<string, FacadeKind>([
  ...createKindEntries(KIND.residential, 'apartments residential house detached terrace dormitory hotel'),
  ...createKindEntries(
    KIND.office,
    `office commercial retail government civic public school university college kindergarten hospital clinic police
    fire_station library`,
  ),
  ...createKindEntries(KIND.industrial, 'industrial warehouse factory manufacture manufacturing storage hangar depot'),
]);

/**
 * Limits for guessing a building's use from its shape: round ones count as tanks or towers, large low ones as halls.
 */
const ROUND = { minPoints: 8, minRoundness: 0.86 };
const HALL = { minAreaM2: 900, maxHeightM: 18 };
/** Some low residential buildings have tiled roofs or window grilles. `deriveRandom` decides which. */
const TILED = { maxHeightM: 12, seedFactor: 211, minRandom: 0.8 };
const GRILLES = { maxHeightM: 22, seedFactor: 73, minRandom: 0.4 };

export const getBuildingHeight = ({ height }: Pick<ContextBuilding, 'height'>): number => height ?? UNKNOWN_HEIGHT_M;

/** Decides whether a building has windows, and returns the reason as `basis`. */
export function classifyWindowFacade(building: ContextBuilding): { windows: boolean; basis: ClassBasis } {
  const { landmarkReview, tags = {}, building_type, building: buildingTag, points = [] } = building;
  const withoutWindows = (basis: ClassBasis) => ({ windows: false, basis });
  if (landmarkReview) return withoutWindows('reserved-landmark');
  const type = toLowerCase(tags['building'] || building_type || buildingTag);
  const manMade = toLowerCase(tags['man_made']);
  if (manMade === 'radar') return withoutWindows('source-infrastructure');
  if (tags['historic'] || tags['tourism'] === 'museum') return withoutWindows('source-historic-or-museum');
  if (TANKS_AND_CHIMNEYS.test(`${type} ${manMade}`) || POWER_FACILITIES.test(toLowerCase(tags['power'])))
    return withoutWindows('source-infrastructure');
  if (WITHOUT_WINDOWS.has(type)) return withoutWindows('source-special-structure');
  if ((type === '' || type === 'yes') && isRound(points)) return withoutWindows('uncertain-round-structure');
  if (WITH_WINDOWS.has(type)) return { windows: true, basis: 'source-building' };
  return withoutWindows(type ? 'source-special-structure' : 'unverified-no-windows');
}

/**
 * Classifies a building by its use, its shape and its size. Here the field `building_type` has priority over the map's
 * `building` tag, unlike in `classifyWindowFacade`.
 */
export function classifyBuilding(building: ContextBuilding): BuildingClass {
  const { landmarkReview, tags = {}, building_type, building: buildingTag, use, lighting_use, points } = building;
  if (landmarkReview) return createBuildingClass(KIND.landmark, 'reserved-landmark');
  const { windows, basis } = classifyWindowFacade(building);
  if (!windows) return createBuildingClass(KIND.infrastructure, basis);
  const knownKind = KIND_OF_TYPE.get(
    toLowerCase(building_type || buildingTag || tags['building'] || use || tags['building:use']),
  );
  if (knownKind !== undefined) return createBuildingClass(knownKind, 'source-tag');
  const isOfficeOrShop = lighting_use === LIGHTING_USE.office || lighting_use === LIGHTING_USE.shop;
  if (isOfficeOrShop) return createBuildingClass(KIND.office, 'illustrative-inference');
  const isHall = getBuildingHeight(building) < HALL.maxHeightM && footprintArea(points) > HALL.minAreaM2;
  return createBuildingClass(isHall ? KIND.industrial : KIND.residential, 'illustrative-inference');
}

const createBuildingClass = (kind: FacadeKind, basis: ClassBasis): BuildingClass => ({
  kind,
  type: facadeTypes[kind],
  basis,
});

const hasPlainWalls = (kind: FacadeKind): boolean => kind === KIND.infrastructure || kind === KIND.landmark;

// Some functions below have optional parameters for values that they could also compute from the building, such as its
// class. Callers with thousands of buildings pass in these values to save time.

export function resolveRoofMaterial(building: ContextBuilding, { kind } = classifyBuilding(building)): RoofMaterial {
  if (hasPlainWalls(kind)) return 'concrete';
  const source = toLowerCase(building.roof_material || building.tags?.['roof:material']);
  if (/metal|steel|zinc|sheet|aluminium/.test(source)) return 'metal';
  if (/tile|slate|terracotta/.test(source)) return 'tile';
  if (/concrete|asphalt|bitumen/.test(source)) return 'concrete';
  if (kind === KIND.industrial) return 'metal';
  const isLowHome = kind === KIND.residential && getBuildingHeight(building) <= TILED.maxHeightM;
  if (!isLowHome) return 'concrete';
  const seed = toShaderPrecision(hashUnit(building.id)); // not `facadeSeed`, which depends on the roof material
  return deriveRandom(seed, TILED.seedFactor) > TILED.minRandom ? 'tile' : 'concrete';
}

export function chooseWindowStyle(
  building: ContextBuilding,
  { kind } = classifyBuilding(building),
  seed = facadeSeed(building),
): WindowStyle {
  if (hasPlainWalls(kind)) return 'none';
  if (kind === KIND.office) return 'full-height';
  const isLowHome = kind === KIND.residential && getBuildingHeight(building) <= GRILLES.maxHeightM;
  return isLowHome && deriveRandom(seed, GRILLES.seedFactor) > GRILLES.minRandom ? 'grille' : 'standard';
}

/** Returns a pseudo-random number from 0 up to 1, always the same for the same text (FNV-1a). */
export function hashUnit(value: unknown): number {
  let hash = 2166136261;
  for (const character of String(value)) hash = Math.imul(hash ^ character.charCodeAt(0), 16777619);
  return (hash >>> 0) / 2 ** 32;
}

/** The shader computes with single precision. */
const toShaderPrecision = Math.fround;

/**
 * `packRandomSeedAndRoof` adds the roof material's index times this step to a seed below 1. With a step of 1, a seed
 * that the shader rounds up to 1 would select the next material.
 */
export const ROOF_STEP = 2;

/**
 * Packs a building's roof material and its seed (its hash, from 0 up to 1) into one number for the shader. The shader
 * divides it by `ROOF_STEP` and rounds down to get the index of the material.
 */
export function packRandomSeedAndRoof(building: ContextBuilding, roof = resolveRoofMaterial(building)): number {
  const seed = hashUnit(building.id);
  return ROOF_STEP * roofMaterials.indexOf(roof) + seed;
}

/**
 * Returns the building's hash as the shader unpacks it, so that script and shader choose the same colours. It differs
 * slightly from `hashUnit`, because the shader receives the packed number in single precision.
 */
export function facadeSeed(building: ContextBuilding, roof = resolveRoofMaterial(building)): number {
  const packedInShader = toShaderPrecision(packRandomSeedAndRoof(building, roof));
  return packedInShader - Math.floor(packedInShader);
}

/** Derives another pseudo-random number from 0 up to 1 from a seed, rounded as on the graphics card. */
export function deriveRandom(seed: number, factor: number): number {
  const product = toShaderPrecision(seed * factor);
  return product - Math.floor(product);
}

function isRound(ring: FootprintRing): boolean {
  if (ring.length < ROUND.minPoints) return false;
  let perimeter = 0;
  let [beforeX, beforeZ] = ring.at(-1)!;
  for (const [x, z] of ring) {
    perimeter += Math.hypot(x - beforeX, z - beforeZ);
    beforeX = x;
    beforeZ = z;
  }
  const roundness = (4 * Math.PI * footprintArea(ring)) / perimeter ** 2; // 1 for a circle
  return roundness > ROUND.minRoundness;
}

function toLowerCase(text: unknown): string {
  return String(text ?? '').toLowerCase();
}

function splitWords(list: string): Set<string> {
  return new Set(list.split(/\s+/));
}

function createKindEntries(kind: FacadeKind, types: string): [string, FacadeKind][] {
  return [...splitWords(types)].map((type) => [type, kind]);
}
