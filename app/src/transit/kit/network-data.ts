import type { SourceLink } from '../../core/capabilities';

/** A point in scene metres, y up. */
export type TrackPoint = [x: number, y: number, z: number];
/** A section of a track, in metres from the track's start. Both ends belong to the section. */
export type TrackRange = readonly [from: number, to: number];
/** S runs towards increasing distance along the track, N towards decreasing distance. */
export type RunningDirection = 'S' | 'N';

/** Returns 1 if a train's distance along the track increases in this direction, and −1 if it decreases. */
export const distanceSign = (direction: string): 1 | -1 => (direction === 'S' ? 1 : -1);

/** A station on a track: its distance from the track's start, and the point of the track at the station. */
export type TrackStop = { distance: number; position?: TrackPoint };

export type MetroTrack = {
  id: string;
  points: TrackPoint[];
  stations: Record<string, TrackStop>;
  /** Used instead of `stations` to place trains. May include stations outside the scene. */
  references?: Record<string, TrackStop>;
  tunnel_ranges?: TrackRange[];
  /** Nothing is drawn outside this section, not even trains. By default, it is the whole track. */
  visible_range?: TrackRange;
  /** Positions of the viaduct piers, in metres along the track, clear of the roads below. By default evenly spaced. */
  piers?: readonly number[];
  driving_side?: 'right';
};

export type PlatformLayoutKind = 'side' | 'island' | 'mixed' | 'twin-island';

/**
 * The building around the platforms. `concourse_offset` and `overpass_offset` are heights above the station's position,
 * in metres.
 */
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
  /** False for a station that is planned or built, but where no trains stop yet. */
  operational?: boolean;
  /** Whether passengers can change to another line here. */
  transfer?: boolean;
  /** This station's codes on other lines. */
  transfer_codes?: string[];
  platform_layout?: PlatformLayoutKind;
  /** The platform numbers at track S and at track N, in this order. */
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
  /** Id of the feature in the airport's model that already shows this exit. */
  existing_feature?: string;
  terminal?: string;
};

/** The response of /api/metro/network. Each airport's response has further members, which its metro layer declares. */
export type MetroNetworkData = {
  stations: MetroStation[];
  /** Missing on pages without a metro. */
  tracks?: MetroTrack[];
  sources: SourceLink[];
  entrances?: MetroEntrance[];
  meta?: { airport?: string; note?: string };
  [member: string]: unknown;
};
