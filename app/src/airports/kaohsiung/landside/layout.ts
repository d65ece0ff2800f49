import type { PlanPoint, PolygonSet, Polyline } from '../../../core/plan';
export type LandsideRoad = {
  id: string;
  name: string;
  points: Polyline;
  width: number;
  width_source: 'visual-estimate-not-measured';
  highway: string;
  service: 'parking_aisle' | null;
  oneway: 'yes' | null;
  scope: 'airport-landside' | 'context';
  source: { type: 'OSM'; way: number };
  source_tags: Record<string, string>;
  height: 0;
  height_status: 'ground-reference-not-surveyed';
};

/** `yaw` is that of a car parked in the stall. */
export type ParkingStall = { center: PlanPoint; points: Polyline; yaw: number };

/** The trees of a "parking-row" stand along its first edge, those of any other kind around its centre. */
export type ParkingIsland = { kind: string; points: Polyline };

/**
 * The roads and car parks in front of the terminals, in scene metres. The rings of all surfaces repeat their first
 * point.
 */
export type KaohsiungLandsideLayout = {
  /** Digest of the mapped roads from which the layout was made. */
  source_sha256: string;
  accuracy: string;
  /** Ids of those roads in the airport's data that the layout replaces. */
  road_ids: string[];
  roads: LandsideRoad[];
  stalls: ParkingStall[];
  islands: ParkingIsland[];
  asphalt: PolygonSet;
  edges: PolygonSet;
  curbs: PolygonSet;
  /** Centre line of the covered link between the terminals. `linkHeights` has the height of its floor at each point. */
  linkPoints: Polyline;
  linkHeights: number[];
};
