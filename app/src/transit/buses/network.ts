import type { SourceLink } from '../../core/capabilities';
import type { GeoPoint } from '../../core/geo-frame';
import { asRecord, type Fields } from '../../core/readers';
import { parseTaipeiTime } from '../../core/taipei-time';
import { itemsOrEmpty, numberOrNaN, rowsOrEmpty, textOrEmpty, timeOrNaN } from '../kit/feed-fields';

// The functions below return times as Unix seconds, missing numbers as NaN, and missing texts as ''.

export type BusStopRoute = Record<'number' | 'direction' | 'operator' | 'note' | 'url' | 'timetable', string>;

export type BusStop = Record<
  'id' | 'name' | 'layout' | 'floor' | 'location' | 'accuracy' | 'position_quality',
  string
> & {
  coordinate: GeoPoint;
  /** Position in the scene, [x, y, z]. Used if `coordinate` holds NaN, because the source has no coordinate. */
  model_position: number[];
  source_ids: string[];
  /** Names by which arrival reports (`stop_name`) refer to this stop. */
  live_stop_names: string[];
  routes: BusStopRoute[];
  focus_distance: number;
};

export type RouteIdentity = Record<'route_uid' | 'subroute_uid' | 'direction', string>;
export type RouteTexts = Record<'operator' | 'route' | 'origin' | 'destination', string>;

export type BusArrivalReport = RouteIdentity &
  RouteTexts & {
    stop_name: string;
    message: string;
    observed_at: number;
    /** Seconds until the arrival, counted from `calculated_at`. */
    estimated_seconds: number;
  };

export type BusVehicle = RouteIdentity &
  RouteTexts &
  GeoPoint & {
    id: string;
    /** Degrees clockwise from north. */
    heading: number;
    speed_kmh: number;
    observed_at: number;
  };

export type BusRoutePath = RouteIdentity & { points: GeoPoint[] };

type BusRealtime = {
  /** "offline" if the server could not be reached. The stops then come from the map package on the phone. */
  status: string;
  message: string;
  fetched_at: number;
  calculated_at: number;
  services: BusArrivalReport[];
  vehicles: BusVehicle[];
  paths: BusRoutePath[];
  /** Positions of the airport's bus stops. Coaches are shown only within 1 km of them. */
  anchors?: GeoPoint[];
};

/** The response of /api/bus. A page keeps one record, and each response updates it in place. */
export type BusNetwork = {
  stops: BusStop[];
  sources: SourceLink[];
  notice?: string;
  verified_on?: string;
  /** Whether the data of the stops must be verified again. */
  stale?: boolean;
  realtime?: BusRealtime;
};

export const isOffline = ({ realtime }: BusNetwork): boolean => realtime?.status === 'offline';

const pickTexts = <Name extends string>(row: Fields, names: readonly Name[]) =>
  Object.fromEntries(names.map((name) => [name, textOrEmpty(row[name])])) as Record<Name, string>;
const identityOf = (row: Fields) => pickTexts(row, ['route_uid', 'subroute_uid', 'direction']);
const routeOf = (row: Fields) => ({
  ...identityOf(row),
  ...pickTexts(row, ['operator', 'route', 'origin', 'destination']),
});
const placeOf = ({ latitude, longitude }: Fields): GeoPoint => ({
  latitude: numberOrNaN(latitude),
  longitude: numberOrNaN(longitude),
});
const timeFromText = (value: unknown) => timeOrNaN(parseTaipeiTime(textOrEmpty(value)));

const readStop = (row: Fields): BusStop => ({
  ...pickTexts(row, ['id', 'name', 'layout', 'floor', 'location', 'accuracy', 'position_quality']),
  coordinate: placeOf(asRecord(row['coordinate'])),
  model_position: itemsOrEmpty(row['model_position']).map(numberOrNaN),
  source_ids: itemsOrEmpty(row['source_ids']).map(textOrEmpty),
  live_stop_names: itemsOrEmpty(row['live_stop_names']).map(textOrEmpty),
  routes: rowsOrEmpty(row['routes']).map((route) =>
    pickTexts(route, ['number', 'direction', 'operator', 'note', 'url', 'timetable']),
  ),
  focus_distance: numberOrNaN(row['focus_distance']),
});

const readRealtime = ({
  status,
  message,
  fetched_at,
  calculated_at,
  services,
  vehicles,
  paths,
  anchors,
}: Fields): BusRealtime => ({
  status: textOrEmpty(status),
  message: textOrEmpty(message),
  fetched_at: timeFromText(fetched_at),
  calculated_at: timeOrNaN(calculated_at),
  services: rowsOrEmpty(services).map((row) => ({
    ...routeOf(row),
    ...pickTexts(row, ['stop_name', 'message']),
    observed_at: timeFromText(row['observed_at']),
    estimated_seconds: numberOrNaN(row['estimated_seconds']),
  })),
  vehicles: rowsOrEmpty(vehicles).map((row) => ({
    ...routeOf(row),
    ...placeOf(row),
    id: textOrEmpty(row['id']),
    heading: numberOrNaN(row['heading']),
    speed_kmh: numberOrNaN(row['speed_kmh']),
    observed_at: timeOrNaN(row['observed_at']),
  })),
  paths: rowsOrEmpty(paths).map((row) => ({
    ...identityOf(row),
    points: itemsOrEmpty(row['points'])
      .map(itemsOrEmpty)
      .map(([longitude, latitude]) => placeOf({ latitude, longitude })),
  })),
  ...(Array.isArray(anchors) && { anchors: rowsOrEmpty(anchors).map(placeOf) }),
});

const READERS: { [Member in keyof BusNetwork]-?: (value: unknown) => BusNetwork[Member] } = {
  stops: (rows) =>
    rowsOrEmpty(rows)
      .map(readStop)
      .filter(({ id }) => id),
  sources: (rows) => rowsOrEmpty(rows).map((row) => ({ ...pickTexts(row, ['id', 'title', 'url', 'date', 'license']) })),
  notice: textOrEmpty,
  verified_on: textOrEmpty,
  stale: (value) => value === true,
  realtime: (block) => readRealtime(asRecord(block)),
};

export const readBusNetwork = (payload: unknown): BusNetwork => updateBusNetwork(payload, { stops: [], sources: [] });

/**
 * Updates `network` from a response. Fields that the response lacks keep their values, and invalid rows are skipped. An
 * offline response changes only status and message: the last live data stay, and expire by their own age.
 */
export function updateBusNetwork(payload: unknown, network: BusNetwork): BusNetwork {
  const response = asRecord(payload);
  const presentReaders = Object.entries(READERS).filter(([field]) => field in response);
  const previousRealtime = network.realtime;
  Object.assign(network, Object.fromEntries(presentReaders.map(([field, read]) => [field, read(response[field])])));
  const { status = '', message = '' } = network.realtime ?? {};
  if (previousRealtime && isOffline(network)) network.realtime = { ...previousRealtime, status, message };
  return network;
}
