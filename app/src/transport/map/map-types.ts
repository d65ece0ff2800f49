import type { GeoPoint } from '../../core/geo-frame';
import type { JourneyMapView } from '../../journeys/routes/journey-cards';
import type { RouteSection, RouteStop } from '../../journeys/routes/sections';
import type { TransitCatalog, TransitPlan } from '../../journeys/transit/responses';
import type { PositionFix } from '../../runtime/location/device-location';

export type Availability = 'available' | 'stale' | 'offline';

/** What the planner wants the map to show. Catalogues and plans of another airport are ignored. */
export type RouteMapState = {
  airport: string;
  terminal?: string;
  catalog?: { data: TransitCatalog; availability: Availability } | null;
  plans?: {
    data: Pick<TransitPlan, 'airport' | 'itineraries'> & { snapshot_id?: string };
    availability: Availability;
  } | null;
  /** Index of the selected itinerary. */
  selected?: number;
  /** A planned journey by several means of transport. */
  mixed?: JourneyMapView | null;
  loading?: boolean;
  error?: string;
  supportsJourneys?: boolean;
  context?: {
    airport: string;
    terminal: string;
    mode: string;
    /** Start and end of the walk to the first station. Only the native map uses them. */
    accessStation?: RouteStop;
    accessOrigin?: GeoPoint & { kind: string };
  };
};

/**
 * A road or bus route that the map shows instead of the plan. The first and the last entry of `stops` are where the
 * route begins and ends.
 */
export type RouteMapPreview = { sections: readonly RouteSection[]; stops: readonly RouteStop[]; source: string };

export type TransportMapUpdate = { airport: string; sections: readonly RouteSection[]; stops: readonly RouteStop[] };

/**
 * `following`: whether the map follows the position. `shouldZoomIn`: whether this is the first position since following
 * began, to which the map should zoom in.
 */
export type FollowState = { following: boolean; shouldZoomIn: boolean };

/** Interface of both the web map and the native map. */
export type TransportRouteMap = {
  /** Returns null if there is no recent and accurate position. */
  currentPosition(): PositionFix | null;
  /** Reports every tap on the map to `callback` until another callback or null is set. */
  pickPoint(callback: ((point: GeoPoint) => void) | null): void;
  preview(preview: RouteMapPreview | null): void;
  update(state: RouteMapState): void;
  clear(airport?: string): void;
  dispose(): void;
  /** Removes the preview if `key` differs from that of the previous call. Only the native map has this function. */
  context?(key: string): void;
  sync?(): void;
};
