import type { BufferGeometry, Object3D, TypedArray } from 'three';
import type { PlanPoint, Polyline } from '../../../core/plan';

/**
 * A mapped road, or a part of one. Its class is in `kind` for roads of the surroundings, in `highway` for the airport's
 * own.
 */
export type RoadSegment = {
  id?: string | number;
  source_way?: number;
  points: Polyline;
  width?: number;
  /** The road's usual width, if it is narrower here because houses or a viaduct leave no more room. */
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
  /** Whether the road is not in the map, but was added by a rule. */
  estimated?: boolean;
  /** This field and all below it are used only for roads at Taoyuan's airport. */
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

/** The centre line of a road for vehicles, with its height at each point. */
export type RoadProfile = {
  points: Polyline;
  elevations: number[];
  width: number;
  oneway: RoadSegment['oneway'];
  id: RoadSegment['id'];
};

/** A surface on which coaches can drive. The road group's userData lists them in `drivingSurfaces`. */
export type DrivingSurface = {
  /** x, y, z of each vertex in scene metres. Shares the array of the drawn geometry. */
  positions: TypedArray;
  /** Vertex indices of the triangles, three for each. Undefined if every three successive vertices form a triangle. */
  index?: TypedArray;
  profile: RoadProfile | null;
};

/**
 * The road to which a surface belongs. Its centre line is given by `profilePoints`, or else computed from the surface's
 * geometry, which must then be a ribbon.
 */
export type DrivingSurfaceRoad = Pick<RoadSegment, 'width' | 'oneway' | 'id'> & {
  profilePoints?: readonly Readonly<PlanPoint>[];
  profileElevations?: readonly number[];
};

/** Corrections of the map around an airport. */
export type RoadPatch = {
  add: RoadSegment[];
  /** The `source_way` of each road that is a bridge, but not marked as one in the map. */
  promote: number[];
  /** The `source_way` of each bridge with railings. */
  railings: number[];
};

export const DEFAULT_ROAD_WIDTH_M = 8;
const MIN_DRIVABLE_WIDTH_M = 3.5;

/**
 * Records in `group.userData` a surface on which coaches can drive, with the centre line of `road` if it is given. The
 * vertices of the geometry must be in scene coordinates.
 */
export function registerDrivingSurface(group: Object3D, geometry: BufferGeometry, road?: DrivingSurfaceRoad): void {
  const position = geometry.getAttribute('position');
  if (!position) return;
  const surface: DrivingSurface = {
    positions: position.array,
    profile: road ? createProfile(road, position.array) : null,
  };
  if (geometry.index) surface.index = geometry.index.array;
  const surfaces: DrivingSurface[] = (group.userData['drivingSurfaces'] ??= []);
  surfaces.push(surface);
}

function createProfile(road: DrivingSurfaceRoad, ribbon: TypedArray): RoadProfile | null {
  const { width = DEFAULT_ROAD_WIDTH_M, oneway, id, profilePoints, profileElevations = [] } = road;
  if (width < MIN_DRIVABLE_WIDTH_M) return null;
  const points: PlanPoint[] = [];
  const elevations: number[] = [];
  if (profilePoints) {
    for (const [x, z] of profilePoints) points.push([x, z]);
    elevations.push(...profileElevations);
  } else {
    // the ribbon's vertices alternate between the road's two edges
    for (let i = 0; i + 5 < ribbon.length; i += 6) {
      const [x1, y1, z1, x2, y2, z2] = ribbon.subarray(i, i + 6);
      points.push([(x1 + x2) / 2, (z1 + z2) / 2]);
      elevations.push((y1 + y2) / 2);
    }
  }
  return points.length < 2 ? null : { points, elevations, width, oneway, id };
}

/** Returns the segments with the patch's bridges marked, followed by its additional roads. */
export function applyRoadPatch(
  segments: readonly RoadSegment[],
  { promote: unmarkedBridges, add: missingRoads }: Pick<RoadPatch, 'promote' | 'add'>,
): RoadSegment[] {
  const unmarkedBridgeIds = new Set(unmarkedBridges);
  const isUnmarkedBridge = ({ source_way: id }: RoadSegment) => id !== undefined && unmarkedBridgeIds.has(id);
  const correctedRoads = segments.map((road) => (isUnmarkedBridge(road) ? { ...road, bridge: true } : road));
  return [...correctedRoads, ...missingRoads];
}
