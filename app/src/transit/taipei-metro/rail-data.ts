// Heights are scene coordinates. They already include the terrain.

import type { SourceLink } from '../../core/capabilities';
import type { PlanPoint, Polyline } from '../../core/plan';
import { type RailIdentity, railIdentity } from '../kit/cards/identity';
import type { MetroEntrance, MetroStation, MetroTrack, TrackPoint } from '../kit/network-data';

export const WENHU = 'BR';
export const SONGSHAN_AIRPORT = 'BR13'; // the metro station at the airport
export const AIRPORT_LINE = 'A';
export const TERMINUS_ID = 'A1';

export type TaipeiStation = MetroStation & {
  /** Only A1 (Taipei Main Station) has these: its island platforms, each with the ids of the two tracks beside it. */
  platform_services?: { name: string; service: string; tracks: string[] }[];
  platform_source?: string;
};
export type TaipeiEntrance = MetroEntrance & { official_source?: string; source_node?: number; accuracy?: string };

/** `outward` is the direction out of the tunnel. */
export type TunnelPortal = { track: string; position: TrackPoint; outward: PlanPoint; width: number; height: number };

/**
 * The content of /static/data/taipei-rail.json. Ids of tracks consist of line and direction, such as "R-S". "A-C-S" and
 * "A-C-N" are for commuter trains.
 */
export type TaipeiRegionalRail = {
  tracks: MetroTrack[];
  stations: TaipeiStation[];
  buildings: { id: string; name: string; points: Polyline; underground?: boolean }[];
  sources: SourceLink[];
};

export type TaipeiMetroData = {
  stations: TaipeiStation[];
  /** The two tracks of the Wenhu line, with the ids "S" and "N". */
  tracks?: MetroTrack[];
  entrances?: TaipeiEntrance[];
  portals?: TunnelPortal[];
  regional?: TaipeiRegionalRail;
};

/** Stations and trains without a line are those of the Wenhu line. */
export const systemOf = (line = WENHU) => (line === AIRPORT_LINE ? 'taoyuan' : 'taipei');
export const identityOf = (line = WENHU, destination = ''): RailIdentity =>
  railIdentity(systemOf(line), line, destination);
