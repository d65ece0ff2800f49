import type { GeoPoint } from '../../core/geo-frame';
import type { JourneyMapView } from '../../journeys/routes/journey-cards';
import type { RouteSection, RouteStop } from '../../journeys/routes/sections';
import type { TransitCatalog, TransitPlan } from '../../journeys/transit/responses';
import type { PositionFix } from '../../runtime/location/device-location';

export type Availability = 'available' | 'stale' | 'offline';

/** What the page is planning. A catalogue or a plan of another airport counts as absent. */
export type RouteMapState = {
  airport: string;
  terminal?: string;
  catalog?: { data: TransitCatalog; availability: Availability } | null;
  plans?: {
    data: Pick<TransitPlan, 'airport' | 'itineraries'> & { snapshot_id?: string };
    availability: Availability;
  } | null;
  /** The itinerary that is shown. */
  selected?: number;
  mixed?: JourneyMapView | null;
  loading?: boolean;
  error?: string;
  supportsJourneys?: boolean;
  context?: {
    airport: string;
    terminal: string;
    mode: string;
    /** Only the native map reads these two: the ends of the walk to the first station. */
    accessStation?: RouteStop;
    accessOrigin?: GeoPoint & { kind: string };
  };
};

/** A road or bus route that is drawn in the place of the plan. Its first and last stop are its ends. */
export type RouteMapPreview = { sections: readonly RouteSection[]; stops: readonly RouteStop[]; source: string };

export type TransportMapUpdate = { airport: string; sections: readonly RouteSection[]; stops: readonly RouteStop[] };

/** `initial`: the first position since following began; the map zooms in on it. */
export type FollowState = { following: boolean; initial: boolean };

/** The web map or the native one; nobody who uses it knows which. */
export type TransportRouteMap = {
  /** None unless it is still reliable. */
  currentPosition(): PositionFix | null;
  /** Every tap on the map is reported until the callback is replaced. */
  pickPoint(callback: ((point: GeoPoint) => void) | null): void;
  preview(preview: RouteMapPreview | null): void;
  update(state: RouteMapState): void;
  clear(airport?: string): void;
  dispose(): void;
  /** Only the native map: a new key drops what it previews. */
  context?(key: string): void;
  sync?(): void;
};
