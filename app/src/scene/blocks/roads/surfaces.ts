import type { BufferGeometry, Object3D, TypedArray } from 'three';
import type { PlanPoint, Polyline } from '../../../core/plan';

/** One mapped piece of road. Surroundings name its class `kind`, the airport's own roads `highway`. */
export type RoadSegment = {
  id?: string | number;
  source_way?: number;
  points: Polyline;
  width?: number;
  /** Of a road that is narrower here, as houses or a viaduct leave it no more room. */
  usualWidth?: number;
  kind?: string;
  highway?: string;
  name?: string;
  bridge?: boolean;
  tunnel?: boolean | 'yes' | 'no';
  layer?: string | number;
  oneway?: string | boolean;
  service?: string;
  elevations?: number[];
  height?: number;
  buried?: boolean;
  covered?: boolean;
  /** The map does not show it: it was laid by rule. */
  estimated?: boolean;
  /** Read by the builder of the airport alone. */
  widths?: number[];
  frontage?: string;
  onPodium?: boolean;
  circulation?: string;
  clearParking?: boolean;
  laneChangeNeighbors?: string[];
  planned?: boolean;
  earthwork?: string;
  parkingSurface?: boolean;
  pavementOnly?: boolean;
  lanes?: number;
  laneMerge?: unknown;
};

/** The middle line of a road that can be driven, with its height at each point. */
export type RoadProfile = {
  points: Polyline;
  elevations: number[];
  width: number;
  oneway: RoadSegment['oneway'];
  id: RoadSegment['id'];
};

/** Where coaches can drive, as the road group's user data lists it in `drivingSurfaces`. */
export type DrivingSurface = {
  /** x, y, z of each corner in scene metres: the storage of the drawn geometry, not a copy. */
  positions: TypedArray;
  /** Absent where every three corners in a row are a triangle. */
  index?: TypedArray;
  profile: RoadProfile | null;
};

/** What a surface says of its road; a middle line of its own takes the place of the one read off the ribbon. */
export type DrivingSurfaceRoad = Pick<RoadSegment, 'width' | 'oneway' | 'id'> & {
  profilePoints?: readonly Readonly<PlanPoint>[];
  profileElevations?: readonly number[];
};

/** What the map lacks round an airport. Roads are named by `source_way`. */
export type RoadPatch = {
  add: RoadSegment[];
  /** Bridges that the map takes for ordinary roads. */
  promote: number[];
  /** Bridges with railings. */
  railings: number[];
};

export const DEFAULT_ROAD_WIDTH_M = 8;
const NARROWEST_DRIVABLE_M = 3.5;

/**
 * Remembers in the road group's user data where coaches can drive. The geometry must stand untransformed in the scene;
 * `road` adds the middle line, which is read off a ribbon unless it is given.
 */
export function registerDrivingSurface(group: Object3D, geometry: BufferGeometry, road?: DrivingSurfaceRoad): void {
  const position = geometry.getAttribute('position');
  if (!position) return;
  const surface: DrivingSurface = { positions: position.array, profile: road ? profileOf(road, position.array) : null };
  if (geometry.index) surface.index = geometry.index.array;
  const surfaces: DrivingSurface[] = (group.userData['drivingSurfaces'] ??= []);
  surfaces.push(surface);
}

function profileOf(road: DrivingSurfaceRoad, ribbon: TypedArray): RoadProfile | null {
  const { width = DEFAULT_ROAD_WIDTH_M, oneway, id, profilePoints, profileElevations = [] } = road;
  if (width < NARROWEST_DRIVABLE_M) return null;
  const points: PlanPoint[] = [];
  const elevations: number[] = [];
  if (profilePoints) {
    for (const [x, z] of profilePoints) points.push([x, z]);
    elevations.push(...profileElevations);
  } else {
    for (let left = 0; left + 5 < ribbon.length; left += 6) {
      points.push([(ribbon[left] + ribbon[left + 3]) / 2, (ribbon[left + 2] + ribbon[left + 5]) / 2]);
      elevations.push((ribbon[left + 1] + ribbon[left + 4]) / 2);
    }
  }
  return points.length < 2 ? null : { points, elevations, width, oneway, id };
}

/** The segments with the patch's bridges among them and its own segments behind them. */
export function applyRoadPatch(
  segments: readonly RoadSegment[],
  { promote, add }: Pick<RoadPatch, 'promote' | 'add'>,
): RoadSegment[] {
  const bridges = new Set(promote);
  const isPromoted = ({ source_way: way }: RoadSegment) => way !== undefined && bridges.has(way);
  return [...segments.map((road) => (isPromoted(road) ? { ...road, bridge: true } : road)), ...add];
}
