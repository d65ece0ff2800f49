import { AIRPORT_CODES } from '../../../app/src/core/capabilities';
import { airlineNameDataset, airlineNameOverrides } from '../../../app/src/flights/airline-name-tables';
import { airlineBrands } from '../../../app/src/flights/brand-table';
import { canonicalFlightCode, isFlightCode, normalizeFlightCode } from '../../../app/src/flights/schedule-payload';
import type { AnnouncementSpec } from '../../../app/src/traffic/boarding/announcement-text';
import { VOICE_ENGINE } from '../../speech/synthesiser';
import { TRANSIT_HANDLERS } from '../../transit/responses';
import { AIRLINES, placeByIcao } from '../places';
import { type ApiRequest, type Handler, isSceneAirport, Refusal, readSceneAirport } from './api-request';
import { createEnvironmentResponse } from './environment';
import { createFlightMapResponse, createSceneResponse, createTaichungResponse } from './positions';
import { createLookupResponse, createScheduleResponse } from './schedules';
import { announcementAudio, createVoiceResponse } from './voice';

type ApiResponse = {
  status: number;
  json?: unknown;
  bytes?: Uint8Array;
  contentType?: string;
  headers?: Readonly<Record<string, string>>;
};

const REGIONAL_AIRPORTS = ['RCKU', 'RCYU', 'RCBS', 'RCFG', 'RCMT', 'RCQC', 'RCNN', 'RCFN'];

/** Colours of aircraft tails, for airlines that are missing in the app's own table. The colours are estimates. */
const OTHER_TAILS: Readonly<Record<string, string>> = {
  '3U': '#c8102e',
  FM: '#d7000f',
  HB: '#1b3f8b',
  KZ: '#00479d',
  LD: '#ffcc00',
  QH: '#00558c',
  VZ: '#e31e24',
};
const listed = new Set(airlineBrands.map(({ iata }) => iata));
const otherBrands = [...AIRLINES.values()]
  .filter(({ iata }) => !listed.has(iata))
  .map(({ iata, icao, nameEn: name }) => {
    const colour = OTHER_TAILS[iata];
    return { iata, icao, name, tail: null, paint: null, ...(colour && { tail_colour: colour, colour }) };
  });

/**
 * All airlines with their names, codes and colours. `livery_mode` makes the app show the airline's picture on the tails
 * of its aircraft.
 */
const BRANDS = [...airlineBrands, ...otherBrands].map((brand) => ({
  ...brand,
  icao: AIRLINES.get(brand.iata)?.icao ?? brand.icao,
  name_zh: airlineNameOverrides[brand.iata] ?? airlineNameDataset[brand.iata]?.name ?? AIRLINES.get(brand.iata)?.name,
  ...(brand.tail && { livery_mode: 'image' }),
}));

const HANDLERS: Record<string, Handler> = {
  ...TRANSIT_HANDLERS,
  'GET /api/schedule': ({ query, seconds }) => {
    const icao = query.get('airport') ?? '';
    if (!isSceneAirport(icao) && !REGIONAL_AIRPORTS.includes(icao)) throw new Refusal('unknown airport');
    const view = query.get('view');
    if (view === 'lookup') return createLookupResponse(icao, readFlightCode(query), readDate(query), seconds);
    if (view && view !== 'scene') throw new Refusal('unknown view');
    return createScheduleResponse(icao, seconds, view === 'scene');
  },
  'GET /api/flights': ({ query, seconds, labelsPositionsAsSimulated, hasNoTaichungReceivers }) => {
    const icao = readSceneAirport(query);
    const response =
      icao === 'RCMQ' ? createTaichungResponse(seconds, hasNoTaichungReceivers) : createSceneResponse(icao, seconds);
    return labelsPositionsAsSimulated
      ? { ...response, mode: 'simulation', sample_kind: 'synthetic-fixture' }
      : response;
  },
  'GET /api/island-flights': ({ seconds }) => createFlightMapResponse(seconds),
  'GET /api/environment': ({ query, seconds, weather }) =>
    createEnvironmentResponse(readSceneAirport(query), seconds, weather),
  'GET /api/flight-airports': () => ({
    airports: [...AIRPORT_CODES, ...REGIONAL_AIRPORTS].map((icao) => {
      const { iata, name } = placeByIcao.get(icao)!;
      return { icao, iata, short_name: name, available: true };
    }),
  }),
  'GET /api/airline-brands': () => ({ airlines: BRANDS }),
  // In a browser, all users are guests. Member accounts only exist on the simulated phone, where
  // `native-services/members.ts` handles them.
  'GET /api/member/state': () => ({ csrf: '', pending: false }),
  'GET /api/voice': ({ query }) => {
    readSceneAirport(query);
    return createVoiceResponse();
  },
};

/**
 * Returns the response to POST /api/announcement: a spoken boarding call. If there is no speech, the page plays its own
 * chime and shows the text.
 */
async function createAnnouncementResponse({ body }: ApiRequest): Promise<ApiResponse> {
  const spec = body as AnnouncementSpec | null;
  if (typeof spec?.code !== 'string' || !isFlightCode(canonicalFlightCode(spec.code)))
    throw new Refusal('no announcement');
  const bytes = await announcementAudio(spec);
  if (!bytes) return { status: 503, json: { status: 'unavailable', error: 'no voice for this announcement' } };
  return { status: 200, bytes, contentType: 'audio/wav', headers: { 'X-Voice-Engine': VOICE_ENGINE } };
}

export async function handleApiRequest(request: ApiRequest): Promise<ApiResponse> {
  const endpoint = `${request.method} ${request.path}`;
  try {
    if (endpoint === 'POST /api/announcement') return await createAnnouncementResponse(request);
    const handler = HANDLERS[endpoint];
    if (!handler) return { status: 404, json: { status: 'unavailable', error: `no answer at ${request.path}` } };
    return { status: 200, json: await handler({ ...request, seconds: Math.floor(request.now / 1000) }) };
  } catch (error) {
    if (error instanceof Refusal) return error.response;
    throw error;
  }
}

function readFlightCode(query: URLSearchParams): string {
  const codeInCapitals = canonicalFlightCode(query.get('code'));
  if (!isFlightCode(codeInCapitals)) throw new Refusal('no flight code');
  const codeWithoutLeadingZeros = normalizeFlightCode(codeInCapitals)!;
  return codeWithoutLeadingZeros;
}

function readDate(query: URLSearchParams): string {
  const date = query.get('date') ?? '';
  const hasDateFormat = /^\d{4}-\d{2}-\d{2}$/.test(date);
  // JavaScript converts 30 February to a date in March, and an impossible date such as 2026-13-01 to null
  const isInCalendar = new Date(`${date}T00:00:00Z`).toJSON()?.startsWith(date);
  if (!hasDateFormat || !isInCalendar) throw new Refusal('no date');
  return date;
}
