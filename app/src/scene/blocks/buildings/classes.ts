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
  /** 0 homes, 1 offices, 2 shops, 3 hotels, 4 never lit */
  lighting_use?: number;
  roof_material?: string;
  osm_id?: string;
  source_way?: string | number;
  source?: { way?: string | number };
  landmarkReview?: Record<string, unknown>;
  opacity?: number;
  selection_id?: string;
};

/** Classes of facades; the place in the list is the class's `kind`. */
const facadeTypes = ['residential', 'office', 'industrial', 'infrastructure', 'reserved-landmark'] as const;
export type FacadeKind = 0 | 1 | 2 | 3 | 4;
export type BuildingClass = { kind: FacadeKind; type: (typeof facadeTypes)[number]; basis: ClassBasis };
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
/** The order is that of the numbers by which the shader knows them. */
export const roofMaterials = ['concrete', 'metal', 'tile'] as const;
export type RoofMaterial = (typeof roofMaterials)[number];

const UNKNOWN_HEIGHT_M = 9;

const PLANTS = /storage_tank|reservoir|water_tank|silo|chimney|gasometer|cooling_tower/;
const POWER = /substation|transformer/;
const WITHOUT_WINDOWS = words(`greenhouse shed garage garages roof hut farm_auxiliary outbuilding service parking
  grandstand stadium temple religious church toilets`);
const WITH_WINDOWS = words(`yes apartments residential house detached semidetached_house terrace dormitory hotel motel
  commercial office retail public government civic school university college kindergarten hospital clinic fire_station
  police restaurant library supermarket sports_centre sports_hall industrial warehouse factory manufacture
  manufacturing hangar depot bungalow cabin`);
const KIND_OF_TYPE = new Map<string, FacadeKind>([
  ...each(0, 'apartments residential house detached terrace dormitory hotel'),
  ...each(
    1,
    `office commercial retail government civic public school university college kindergarten hospital clinic police
    fire_station library`,
  ),
  ...each(2, 'industrial warehouse factory manufacture manufacturing storage hangar depot'),
]);

/** Tanks and towers are round; halls are large and low. */
const ROUND = { points: 8, roundness: 0.86 };
const HALL = { areaM2: 900, belowM: 18 };
const TILED = { upToM: 12, above: 0.8 };
const GRILLES = { upToM: 22, above: 0.4 };

export const buildingHeight = ({ height }: Pick<ContextBuilding, 'height'>): number => height ?? UNKNOWN_HEIGHT_M;

export function classifyWindowFacade(building: ContextBuilding): { windows: boolean; basis: ClassBasis } {
  const { landmarkReview, tags = {}, building_type, building: word, points = [] } = building;
  const no = (basis: ClassBasis) => ({ windows: false, basis });
  if (landmarkReview) return no('reserved-landmark');
  const type = lowerCase(tags['building'] || building_type || word);
  const manMade = lowerCase(tags['man_made']);
  if (manMade === 'radar') return no('source-infrastructure');
  if (tags['historic'] || tags['tourism'] === 'museum') return no('source-historic-or-museum');
  if (PLANTS.test(`${type} ${manMade}`) || POWER.test(lowerCase(tags['power']))) return no('source-infrastructure');
  if (WITHOUT_WINDOWS.has(type)) return no('source-special-structure');
  if ((type === '' || type === 'yes') && isRound(points)) return no('uncertain-round-structure');
  if (WITH_WINDOWS.has(type)) return { windows: true, basis: 'source-building' };
  return no(type ? 'source-special-structure' : 'unverified-no-windows');
}

/** Asks for the type in another order than the test for windows does: what a building is used for comes first here. */
export function classifyBuilding(building: ContextBuilding): BuildingClass {
  const { landmarkReview, tags = {}, building_type, building: word, use, lighting_use, points } = building;
  if (landmarkReview) return classOf(4, 'reserved-landmark');
  const { windows, basis } = classifyWindowFacade(building);
  if (!windows) return classOf(3, basis);
  const known = KIND_OF_TYPE.get(lowerCase(building_type || word || tags['building'] || use || tags['building:use']));
  if (known !== undefined) return classOf(known, 'source-tag');
  if (lighting_use === 1 || lighting_use === 2) return classOf(1, 'illustrative-inference');
  const isHall = buildingHeight(building) < HALL.belowM && footprintArea(points) > HALL.areaM2;
  return classOf(isHall ? 2 : 0, 'illustrative-inference');
}

const classOf = (kind: FacadeKind, basis: ClassBasis): BuildingClass => ({ kind, type: facadeTypes[kind], basis });

// What is known already may be handed on, so that thousands of buildings are classified only once.

export function resolveRoofMaterial(building: ContextBuilding, { kind } = classifyBuilding(building)): RoofMaterial {
  if (kind >= 3) return 'concrete';
  const source = lowerCase(building.roof_material || building.tags?.['roof:material']);
  if (/metal|steel|zinc|sheet|aluminium/.test(source)) return 'metal';
  if (/tile|slate|terracotta/.test(source)) return 'tile';
  if (/concrete|asphalt|bitumen/.test(source)) return 'concrete';
  if (kind === 2) return 'metal';
  const isTiled =
    kind === 0 &&
    buildingHeight(building) <= TILED.upToM &&
    fractionOf(Math.fround(hashUnit(building.id)), 211) > TILED.above;
  return isTiled ? 'tile' : 'concrete';
}

export function chooseWindowStyle(
  building: ContextBuilding,
  { kind } = classifyBuilding(building),
  seed = facadeSeed(building),
): WindowStyle {
  if (kind >= 3) return 'none';
  if (kind === 1) return 'full-height';
  const hasGrilles = kind === 0 && buildingHeight(building) <= GRILLES.upToM && fractionOf(seed, 73) > GRILLES.above;
  return hasGrilles ? 'grille' : 'standard';
}

/** The same number from 0 up to 1 for the same text, always (FNV-1a). */
export function hashUnit(value: unknown): number {
  let hash = 2166136261;
  for (const character of String(value)) hash = Math.imul(hash ^ character.charCodeAt(0), 16777619);
  return (hash >>> 0) / 2 ** 32;
}

/** The building's hash and its roof material in one number, as the shader gets them. */
export const facadeSeedCode = (building: ContextBuilding, roof = resolveRoofMaterial(building)): number =>
  hashUnit(building.id) + 2 * roofMaterials.indexOf(roof);

/** What the shader reads back from the seed code in single precision: both must pick the same colours from it. */
export function facadeSeed(building: ContextBuilding, roof = resolveRoofMaterial(building)): number {
  const code = Math.fround(facadeSeedCode(building, roof));
  return code - Math.floor(code);
}

/** A further number from 0 up to 1 out of a seed, rounded as on the graphics card. */
export function fractionOf(seed: number, factor: number): number {
  const product = Math.fround(seed * factor);
  return product - Math.floor(product);
}

function isRound(ring: FootprintRing): boolean {
  if (ring.length < ROUND.points) return false;
  let perimeter = 0;
  let [beforeX, beforeZ] = ring.at(-1)!;
  for (const [x, z] of ring) {
    perimeter += Math.hypot(x - beforeX, z - beforeZ);
    beforeX = x;
    beforeZ = z;
  }
  return (4 * Math.PI * footprintArea(ring)) / perimeter ** 2 > ROUND.roundness;
}

function lowerCase(text: unknown): string {
  return String(text ?? '').toLowerCase();
}

function words(list: string): Set<string> {
  return new Set(list.split(/\s+/));
}

function each(kind: FacadeKind, types: string): [string, FacadeKind][] {
  return [...words(types)].map((type) => [type, kind]);
}
