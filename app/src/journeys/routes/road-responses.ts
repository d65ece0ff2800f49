import type { GeoPoint } from '../../core/geo-frame';
import { asRecord, type Fields, isArrayWithLength, isFiniteNumber, text } from '../../core/readers';
import { type RouteSection, routeGeometrySections } from './sections';

// This module checks the walking and taxi routes that /api/transit/route-preview returns.

export const MANEUVER_SCHEMA = 'walking-maneuvers-v1';
const SAME_PLACE_DEG = 0.000001;
const MAX_MANEUVERS = 500;
const MAX_ID_LENGTH = 128;

const walkingManeuverKinds = [
  'turn_left',
  'turn_right',
  'slight_left',
  'slight_right',
  'sharp_left',
  'sharp_right',
  'keep_left',
  'keep_right',
  'arrive',
] as const;

export type RoutePreviewRequest = {
  mode: 'walking' | 'taxi';
  origin: GeoPoint;
  destination: GeoPoint;
  include_maneuvers?: boolean;
};

export type WalkingManeuver = {
  id: string | number;
  kind: (typeof walkingManeuverKinds)[number];
  /** Index of the position in the line where the turn is. */
  geometry_index: number;
};

/** The server's response. Positions are [longitude, latitude]. */
export type RoutePreviewResponse = {
  schema_version: 1;
  status: 'ok' | 'available' | 'success';
  mode?: RoutePreviewRequest['mode'];
  traffic: false;
  /** True only if the response has maneuvers. */
  navigation: boolean;
  coverage: unknown;
  source: string;
  distance_m: number;
  duration_seconds: number;
  origin?: GeoPoint;
  destination?: GeoPoint;
  geometry:
    | { type: 'LineString'; coordinates: readonly (readonly number[])[] }
    | { type: 'MultiLineString'; coordinates: readonly (readonly (readonly number[])[])[] };
  maneuver_schema?: string;
  route_revision?: string;
  maneuvers?: readonly WalkingManeuver[];
};

export type RoutePreview = RoutePreviewResponse & { sections: RouteSection[] };

/** Texts for the user, by the `status`, `error` or error `code` of the response. */
export const routePreviewErrorTexts: Readonly<Record<string, string>> = {
  outside_coverage: '所選位置超出目前測試範圍，請使用外部地圖。',
  too_far: '起訖點超出目前測試距離，請使用外部地圖。',
  no_route: '目前找不到可用道路路線。',
  engine_unavailable: '路線預覽服務尚未就緒，請稍後重試或使用外部地圖。',
  busy: '路線服務忙碌，請稍後再試。',
};

function isValidResponse(response: Fields, request: RoutePreviewRequest): boolean {
  const { source, distance_m: distance, duration_seconds: duration } = response;
  const isRequestedNavigation =
    request.include_maneuvers === true && response.navigation === true && response.maneuver_schema === MANEUVER_SCHEMA;
  const ignoresTraffic = response.traffic === false;
  return (
    response.schema_version === 1 &&
    ['ok', 'available', 'success'].includes(response.status as string) &&
    ignoresTraffic &&
    (response.navigation === false || isRequestedNavigation) &&
    Boolean(response.coverage) &&
    Boolean(text(source)?.trim()) &&
    isFiniteNumber(distance) &&
    distance > 0 &&
    isFiniteNumber(duration) &&
    duration >= 0
  );
}

function isSamePlace(place: unknown, requested: GeoPoint): boolean {
  const { latitude, longitude } = asRecord(place);
  return (
    Math.abs(Number(latitude) - requested.latitude) <= SAME_PLACE_DEG &&
    Math.abs(Number(longitude) - requested.longitude) <= SAME_PLACE_DEG
  );
}

/** Checks a response and adds the sections for the map. Throws an error with a text for the user if it is invalid. */
export function validateRoutePreview(body: unknown, request: RoutePreviewRequest): RoutePreview {
  const response = asRecord(body);
  const { mode, origin, destination } = response;
  if (!isValidResponse(response, request)) throw new Error('路線服務回傳格式不符。');
  if (mode && mode !== request.mode) throw new Error('路線與所選交通方式不符。');
  const hasRequestedEnds =
    (!origin || isSamePlace(origin, request.origin)) && (!destination || isSamePlace(destination, request.destination));
  if (!hasRequestedEnds) throw new Error('路線與所選起訖點不符。');
  return { ...(body as RoutePreviewResponse), sections: routeGeometrySections(response.geometry) };
}

const isId = (text: unknown): boolean => typeof text === 'string' && text.length >= 1 && text.length <= MAX_ID_LENGTH;

/** Like `validateRoutePreview`, but for a walk that must have valid turns. */
export function validateWalkingManeuvers(body: unknown, request: RoutePreviewRequest): RoutePreview {
  const route = validateRoutePreview(body, { ...request, include_maneuvers: true });
  const { maneuvers, geometry } = route;
  const isWalk = route.mode === 'walking' && route.navigation && geometry.type === 'LineString';
  if (!isWalk || !isId(route.route_revision) || !isArrayWithLength(maneuvers, 0, MAX_MANEUVERS))
    throw new Error('沒有可驗證的路口步驟。');

  const usedIds = new Set<string>();
  let previousIndex = 0;
  for (const maneuver of maneuvers) {
    const { id, kind, geometry_index: index } = asRecord(maneuver) as WalkingManeuver;
    const key = typeof id === 'number' ? String(id) : id;
    const isOnRoute = Number.isInteger(index) && index >= previousIndex && index < geometry.coordinates.length;
    if (!walkingManeuverKinds.includes(kind) || !isOnRoute || !isId(key)) throw new Error('路口步驟與路線不符。');
    if (usedIds.has(key)) throw new Error('重複的路口步驟。');
    usedIds.add(key);
    previousIndex = index;
  }
  return route;
}
