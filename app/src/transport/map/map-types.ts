import type { GeoPoint } from '../../core/geo-frame';
import type { JourneyMapView } from '../../journeys/routes/journey-cards';
import type { RouteSection, RouteStop } from '../../journeys/routes/sections';
import type { TransitCatalog, TransitPlan } from '../../journeys/transit/responses';
import type { PositionFix } from '../../runtime/location/device-location';

export type Availability = 'available' | 'stale' | 'offline';

/** What the route planner wants the map to show. Stations and routes of another airport are ignored. */
export type RouteMapState = {
  airport: string;
  terminal?: string;
  catalog?: { data: TransitCatalog; availability: Availability } | null;
  plans?: {
    data: Pick<TransitPlan, 'airport' | 'itineraries'> & { snapshot_id?: string };
    availability: Availability;
  } | null;
  /** Index of the selected route in `plans.data.itineraries`. */
  selected?: number;
  /** A planned journey with several means of transport. */
  mixed?: JourneyMapView | null;
  loading?: boolean;
  error?: string;
  supportsJourneys?: boolean;
  context?: {
    airport: string;
    terminal: string;
    mode: string;
    /** The first station, to which the user walks. Only for the native map. */
    accessStation?: RouteStop;
    /** Where the user starts to walk to the first station. Only for the native map. */
    accessOrigin?: GeoPoint & { kind: string };
  };
};

/**
 * A bus or road route that the map shows instead of the route planner's. The first and the last of its `stops` are its
 * start and end.
 */
export type RouteMapPreview = { sections: readonly RouteSection[]; stops: readonly RouteStop[]; source: string };

export type TransportMapUpdate = { airport: string; sections: readonly RouteSection[]; stops: readonly RouteStop[] };

/**
 * `following`: whether the map follows the user. `shouldZoomIn`: whether the map should zoom in on the user, because it
 * has just begun to follow them.
 */
export type FollowState = { following: boolean; shouldZoomIn: boolean };

/**
 * The map of the transport page: a web version or a native one. The optional functions exist only in the native map.
 */
export type TransportRouteMap = {
  /** Returns the user's position. Null if there is no recent and accurate one. */
  currentPosition(): PositionFix | null;
  /** Calls `callback` each time the user taps the map. Replaces the previous callback. Null removes it. */
  pickPoint(callback: ((point: GeoPoint) => void) | null): void;
  preview(preview: RouteMapPreview | null): void;
  update(state: RouteMapState): void;
  clear(airport?: string): void;
  dispose(): void;
  /**
   * Tells the map which trip the page shows. `key` identifies the trip. If it has changed, the map removes the bus or
   * road route.
   */
  context?(key: string): void;
  /** Sends the page's current content to the native app, which draws the whole page and not only the map. */
  sync?(): void;
};
