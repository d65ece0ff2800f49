import type { GeoPoint } from '../../core/geo-frame';
import type { RoadRouteSummary } from '../../journeys/guidance/summary';
import type { RouteSection } from '../../journeys/routes/sections';
import type { PositionFix } from '../../runtime/location/device-location';
import type { PluginEvents } from '../../runtime/native/native-bridge';

/** The messages between the transport page and the native app, which draws this page on Android. */

export type NativeRowStyle = Record<
  'fontSize' | 'fontWeight' | 'lineHeight' | 'radius' | 'height' | 'borderWidth' | 'gap' | 'paddingTop' | 'paddingSide',
  number
> &
  Record<'color' | 'background' | 'borderColor' | 'textAlign', string>;

/**
 * A row of the native page. `id` identifies the control in the web page. The other fields depend on `type`, and are set
 * in row-rules.ts and control-rows.ts.
 */
export type NativeTransportRow = {
  type: string;
  id?: string;
  text?: string;
  style?: Partial<NativeRowStyle>;
  children?: NativeTransportRow[];
  [field: string]: unknown;
};

export type NativeTransportModal = { id: string; title: string; placement: string; rows: NativeTransportRow[] };

export type NativeTransportMapState = {
  airport: string;
  sections: readonly RouteSection[];
  /** Where the user should walk next. */
  target?: (GeoPoint & { mode: 'walking'; name: string }) | null;
  origin?: GeoPoint | null;
  following: boolean;
  /** Identifies the trip that the page shows. */
  context: string;
  /**
   * Phase of the guidance, for example "approach" on the way to the first station. Empty while there is no guidance.
   */
  phase: string;
  /** Whether the user is asked to choose a point on the map. Left out while the map shows a planned trip. */
  selectingPoint?: boolean;
};

/**
 * Identifies a message. The native app ignores a message if it has already received one with a higher `sequence` from
 * the same `document`.
 */
export type DocumentStamp = { document: string; sequence: number };

export type NativeTransportPage = DocumentStamp & {
  session: string;
  headerTitle: string;
  dark: boolean;
  theme: Record<string, string>;
  rows: NativeTransportRow[];
  modal: NativeTransportModal | null;
  map: NativeTransportMapState;
  /** Whether the native page fills the whole screen. Always true, but the format of the message requires the field. */
  immersive: true;
  /** Changes when the web page shows another trip, or another view: the fields, the routes or the guidance. */
  stage: string;
  /** Whether the app is in the foreground. */
  foreground: boolean;
};

export type TransportMapPosition = {
  session: string;
  status: string;
  clear?: true;
  position?: PositionFix['coords'] & { timestamp: number };
};

export type TransportAction = {
  session: string;
  kind: 'back' | 'map-point' | 'route-summary' | 'location' | 'toggle' | 'value' | 'close-dialog' | 'click';
  id?: string;
  value?: unknown;
  checked?: boolean;
  /** False while the user is still typing. */
  commit?: boolean;
  point?: GeoPoint;
  summary?: RoadRouteSummary;
};

export type NativeTransportMapPlugin = PluginEvents<{ transportAction: TransportAction }> & {
  renderTransportPage(page: NativeTransportPage): Promise<{ presented?: boolean } | undefined>;
  positionTransportMap(position: TransportMapPosition): Promise<unknown>;
  headingTransportMap(heading: { session: string; heading: number | null }): Promise<unknown>;
  closeTransportPage(message: DocumentStamp & { session: string }): Promise<unknown>;
};
