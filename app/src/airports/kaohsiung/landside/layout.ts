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

/** `yaw` turns a car that is parked in the stall. */
export type ParkingStall = { center: PlanPoint; points: Polyline; yaw: number };

/** Trees stand along the first edge of a "parking-row", and round the middle of any other kind. */
export type ParkingIsland = { kind: string; points: Polyline };

/** The roads and car parks before the terminals, in scene metres. The rings of its surfaces are closed. */
export type KaohsiungLandsideLayout = {
  /** Of the mapped roads that it was made from. */
  source_sha256: string;
  accuracy: string;
  /** The roads of the airport's data that the layout replaces. */
  road_ids: string[];
  roads: LandsideRoad[];
  stalls: ParkingStall[];
  islands: ParkingIsland[];
  asphalt: PolygonSet;
  edges: PolygonSet;
  curbs: PolygonSet;
  /** The middle line of the covered link between the terminals, and the height of its floor at each point. */
  linkPoints: Polyline;
  linkHeights: number[];
};
