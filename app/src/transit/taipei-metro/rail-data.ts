// Heights are the scene's own: no terrain is added to them.

import type { SourceLink } from '../../core/capabilities';
import type { PlanPoint, Polyline } from '../../core/plan';
import { type RailIdentity, railIdentity } from '../kit/cards/identity';
import type { MetroEntrance, MetroStation, MetroTrack, TrackPoint } from '../kit/network-data';

export const WENHU = 'BR';
export const AIRPORT_STATION = 'BR13';
export const AIRPORT_LINE = 'A';
export const TERMINUS = 'A1';

export type TaipeiStation = MetroStation & {
  /** A1's islands, each between two tracks. */
  platform_services?: { name: string; service: string; tracks: string[] }[];
  platform_source?: string;
};
export type TaipeiEntrance = MetroEntrance & { official_source?: string; source_node?: number; accuracy?: string };

/** `outward` points out of the tunnel. */
export type TunnelPortal = { track: string; position: TrackPoint; outward: PlanPoint; width: number; height: number };

/** /static/data/taipei-rail.json. A track's id is its line's and its direction's, as "R-S"; "A-C-S" is for commuter trains. */
export type TaipeiRegionalRail = {
  tracks: MetroTrack[];
  stations: TaipeiStation[];
  buildings: { id: string; name: string; points: Polyline; underground?: boolean }[];
  sources: SourceLink[];
};

export type TaipeiMetroData = {
  stations: TaipeiStation[];
  /** The Wenhu line's, "S" and "N". */
  tracks?: MetroTrack[];
  entrances?: TaipeiEntrance[];
  portals?: TunnelPortal[];
  regional?: TaipeiRegionalRail;
};

export const systemOf = (line = WENHU) => (line === AIRPORT_LINE ? 'taoyuan' : 'taipei');
export const identityOf = (line = WENHU, destination = ''): RailIdentity =>
  railIdentity(systemOf(line), line, destination);
