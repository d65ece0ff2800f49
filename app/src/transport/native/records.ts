import type { GeoPoint } from '../../core/geo-frame';
import type { RoadRouteSummary } from '../../journeys/guidance/summary';
import type { RouteSection } from '../../journeys/routes/sections';
import type { PositionFix } from '../../runtime/location/device-location';
import type { PluginEvents } from '../../runtime/native/native-bridge';

/** Messages between the transport page and the native component that draws it on Android. */

export type NativeRowStyle = Record<
  'fontSize' | 'fontWeight' | 'lineHeight' | 'radius' | 'height' | 'borderWidth' | 'gap' | 'paddingTop' | 'paddingSide',
  number
> &
  Record<'color' | 'background' | 'borderColor' | 'textAlign', string>;

/** `id` identifies a control. The other fields depend on the type; row-rules.ts and control-rows.ts set them. */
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
  /** Destination of the next walk. */
  target?: (GeoPoint & { mode: 'walking'; name: string }) | null;
  origin?: GeoPoint | null;
  following: boolean;
  context: string;
  phase: string;
  selectingPoint?: boolean;
};

/** Marks messages, so that the native side can ignore one with a lower `sequence` of the same document. */
export type DocumentStamp = { document: string; sequence: number };

export type NativeTransportPage = DocumentStamp & {
  session: string;
  headerTitle: string;
  dark: boolean;
  theme: Record<string, string>;
  rows: NativeTransportRow[];
  modal: NativeTransportModal | null;
  map: NativeTransportMapState;
  immersive: true;
  stage: string;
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
  closeTransportPage(stamp: DocumentStamp & { session: string }): Promise<unknown>;
};
