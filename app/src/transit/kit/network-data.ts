import type { SourceLink } from '../../core/capabilities';

/** Scene metres, y up. */
export type TrackPoint = [x: number, y: number, z: number];
/** Metres along a track, both ends included. */
export type TrackRange = readonly [from: number, to: number];
/** Trains of direction S run towards increasing distance. */
export type RunningDirection = 'S' | 'N';

export const directionSign = (direction: string): 1 | -1 => (direction === 'S' ? 1 : -1);

/** Where a station lies on a track; `position` is the track's own point there. */
export type TrackStop = { distance: number; position?: TrackPoint };

export type MetroTrack = {
  id: string;
  points: TrackPoint[];
  stations: Record<string, TrackStop>;
  /** Wins over `stations` when a train is placed, and may name stations outside the scene. */
  references?: Record<string, TrackStop>;
  tunnel_ranges?: TrackRange[];
  /** The part that the scene draws. */
  visible_range?: TrackRange;
  /** Metres along the track at which its viaducts' piers stand, clear of the roads below; by default in equal steps. */
  piers?: readonly number[];
  driving_side?: 'right';
};

export type PlatformLayoutKind = 'side' | 'island' | 'mixed' | 'twin-island';

/** The building around the platforms. Offsets are metres above the station's position. */
export type StationStructure = {
  length: number;
  facade?: string;
  /** "offset-wings", "split-flat", "flat-louvres", "flat-screens" or "xihu"; anything else is a barrel vault. */
  roof?: string;
  connection?: string;
  concourse_offset?: number;
  overpass_offset?: number;
  concourse_floor?: string;
  platform_floor?: string;
};

export type MetroSiding = { id: string; points: TrackPoint[]; piers?: readonly number[] };

export type MetroStation = {
  id: string;
  name: string;
  position: TrackPoint;
  underground?: boolean;
  line?: string;
  /** False for a station that is built or planned but not served. */
  operational?: boolean;
  /** Passengers change lines here. */
  transfer?: boolean;
  /** The codes of the same station on other lines. */
  transfer_codes?: string[];
  platform_layout?: PlatformLayoutKind;
  /** Of the tracks S and N. */
  platform_numbers?: number[];
  track_directions_swapped?: boolean;
  track_half_width?: number;
  side_platform_width?: number;
  auxiliary_tracks?: MetroSiding[];
  structure?: StationStructure;
};

export type MetroEntrance = {
  id: string;
  station: string;
  ref?: string;
  position: TrackPoint;
  destination?: string;
  /** The airport's feature that is this exit. */
  existing_feature?: string;
  terminal?: string;
};

/** The body of /api/metro/network; each provider reads more of it. */
export type MetroNetworkData = {
  stations: MetroStation[];
  /** Absent on a page without a metro. */
  tracks?: MetroTrack[];
  sources: SourceLink[];
  entrances?: MetroEntrance[];
  meta?: { airport?: string; note?: string };
  [member: string]: unknown;
};
