import { distance, type PlanBounds, type PlanPoint } from '../../../app/src/core/plan';

/** The flat ground around the airfield. Its sides are on lines of the fine height grid. */
export const CORE_BOUNDS: PlanBounds = [-2200, 2300, -1500, 2500];
/**
 * The area of the fine height grid, in which woods, water and main roads are drawn. Its sides are on lines of the far
 * grid, so that the two fit together.
 */
export const NEAR_BOUNDS: PlanBounds = [-8400, 8400, -6000, 12_000];
/** The area of the far height grid, which reaches to the central mountains. */
export const FAR_BOUNDS: PlanBounds = [-48_000, 48_000, -48_000, 48_000];
export const STEP_M = { near: 100, far: 600 };

/**
 * Circle around the airfield and the towns below it, Qingshui and Shalu. Only within it are all streets and houses
 * drawn.
 */
const TOWNS = { middle: [300, 1900] as PlanPoint, radiusM: 5300 };
export const isInTownArea = (point: PlanPoint): boolean => distance(point, TOWNS.middle) < TOWNS.radiusM;

/** When the map was recorded. It has no times for single objects. */
export const MAP_SNAPSHOT_TIME = '2021-10-01T00:00:00Z';
export const wayNumberOf = (id = ''): number | undefined => (id.startsWith('w') ? Number(id.slice(1)) : undefined);
