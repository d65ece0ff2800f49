/*
 * Builds the rail network from two kinds of source: tables and maps of the metro and high-speed
 * systems, and a map of Taiwan Railway. Stations and lines of both are joined first, because each
 * pattern looks up its stations by id and its track by line. The track is then traced through the
 * stations in local metres, and converted back to longitude and latitude. A pattern with an
 * unknown station or without a usable track stops the import with an error that names the source
 * file.
 */
import { distance, nearestPointOnPolyline, polylineLength, resample, segmentsOf } from '../../../app/src/core/plan';
import { simplifyLine } from '../../lib/plan';
import { createLocalProjection, roundLonLat } from '../../rail/lon-lat';
import {
  type LonLat,
  RAIL_SYSTEMS,
  type RailLine,
  type RailNetwork,
  type RailPattern,
  type RailService,
  type RailStation,
  type RailSystem,
  type RailTransfer,
} from '../../rail/network';
import { lineBetween, traceLine } from '../../rail/rail-lines';
import { polylinesOf, type SourceFolder } from '../source-folder';

const LINES = 'rail/metro-hsr-lines.geojson.gz';
const PATTERNS = 'rail/metro-patterns.json';
const RAILWAY = 'rail/tra-osm.geojson.gz';

/**
 * Pieces of track are resampled at this spacing before tracing. `TOLERANCE_M` then limits how far
 * the simplified line may stray from the traced one.
 */
const TRACE_STEP_M = 20;
const TOLERANCE_M = 0.4;
const MAX_STATION_OFFSET_M = 250; // maximum distance between a station and its track
// Order of Taiwan Railway's west-coast lines from north to south. The mountain line and the coast line run in parallel.
// On the map, the points of these lines are also listed from north to south.
const WEST_COAST_ORDER: Record<string, number> = { 縱貫線北段: 0, 山線: 1, 海線: 1, 縱貫線南段: 2, 屏東線: 3 };

/**
 * One row of the patterns file. `stations` holds codes without the system, which `createPattern`
 * puts in front. The first two numbers of a hop are seconds.
 */
type PatternRow = {
  id: string;
  operator: RailSystem;
  line: string;
  direction: 0 | 1;
  service: RailService;
  stations: string[];
  hops: [run: number, stop: number, basis: string][];
};
/**
 * Tracks and stations share one file: a feature with `line` is read as a track, one with `station`
 * as a station.
 */
type RailwayProperties = { line?: string; name_zh?: string; station?: string; lines?: string[] };

const isRailSystem = (operator: string): operator is RailSystem =>
  (RAIL_SYSTEMS as readonly string[]).includes(operator);

export function readNetwork(files: SourceFolder): RailNetwork {
  const railway = readRailway(files);
  const stations = [...readStations(files), ...railway.stations];
  const lines = [...readLines(files), ...railway.lines];
  // Fields are picked by name, so additional ones in the source don't enter the record.
  const transfers = files
    .readJson<RailTransfer[]>('rail/transfers.json')
    .map(({ from: start, to, minutes, metres }) => ({ from: start, to, minutes, metres }));
  // An exit that serves two stations becomes two entries with the same position, one for each
  // station.
  const exits = files
    .readMap<{ stations: string[]; ref: string; accessible: boolean }>('rail/taipei-metro-exits.geojson')
    .flatMap(({ properties: { stations: served, ref, accessible }, geometry }) =>
      served.map((station) => ({ station, ref, accessible, position: roundLonLat(geometry.coordinates as number[]) })),
    );
  const patterns = files.readJson<PatternRow[]>(PATTERNS).map((row) => createPattern(files, row, stations, lines));
  return { stations, lines, patterns, transfers, exits };
}

function readStations(files: SourceFolder): RailStation[] {
  type Properties = { operator: string; id: string; name_zh: string; name_en: string; lines: [string, number][] };
  return files.readMap<Properties>('rail/metro-hsr-stations.geojson').flatMap(({ properties, geometry }) => {
    const { operator: system, id: code, name_zh: name, name_en: nameEn, lines } = properties;
    // Features of operators outside `RAIL_SYSTEMS` are skipped without an error, here and in
    // `readLines`.
    if (!isRailSystem(system)) return [];
    const position = roundLonLat(geometry.coordinates as number[]);
    return [{ id: `${system}:${code}`, system, code, name, nameEn, position, lines: lines.map(([line]) => line) }];
  });
}

function readLines(files: SourceFolder): RailLine[] {
  return files
    .readMap<{ operator: string; line: string; name_zh: string; color?: string }>(LINES)
    .flatMap(({ properties: { operator: system, line, name_zh: name, color }, geometry }) =>
      isRailSystem(system)
        ? [{ system, line, name, color, pieces: polylinesOf(geometry).map((p) => p.map(roundLonLat)) }]
        : [],
    );
}

/**
 * Reads the lines before the stations, because a station's southing is measured along the lines it
 * serves. Taiwan Railway's stations have no separate code here, so the name is both code and part
 * of the id. Two stations with the same name would therefore share an id.
 */
function readRailway(files: SourceFolder): { lines: RailLine[]; stations: RailStation[] } {
  const features = files.readMap<RailwayProperties>(RAILWAY);
  const lines = features.flatMap(({ properties: { line, name_zh }, geometry }): RailLine[] =>
    line
      ? [{ system: 'TRA', line, name: name_zh ?? line, pieces: polylinesOf(geometry).map((p) => p.map(roundLonLat)) }]
      : [],
  );
  const stations = features.flatMap(
    ({ properties: { station: name, lines: served = [] }, geometry }): RailStation[] => {
      if (!name) return [];
      const position = roundLonLat(geometry.coordinates as number[]);
      const servedLines = lines.filter(({ line }) => served.includes(line));
      const southing = findSouthingAlongWestCoast(position, servedLines);
      return [{ id: `TRA:${name}`, system: 'TRA', code: name, name, position, lines: served, southing }];
    },
  );
  return { lines, stations };
}

/**
 * Returns a number that increases from north to south along the west-coast lines: the place of the station's line in
 * `WEST_COAST_ORDER`, plus the share of that line which lies north of the station. Undefined for stations elsewhere.
 */
function findSouthingAlongWestCoast(station: LonLat, servedLines: readonly RailLine[]): number | undefined {
  // If a station serves several of these lines, the first one in the file's order counts.
  const westCoastLine = servedLines.find(({ line }) => line in WEST_COAST_ORDER);
  if (!westCoastLine) return undefined;
  const { line, pieces } = westCoastLine;
  // Only the line's first piece is measured. A station a quarter of the way along 縱貫線南段 gets 2 +
  // 0.25 = 2.25. The end of one line and the start of the next meet at the same whole number.
  return Number((WEST_COAST_ORDER[line] + shareAlongLine(station, pieces[0])).toFixed(4));
}

function shareAlongLine(position: LonLat, line: readonly LonLat[]): number {
  // The projection is centred on the station, so the station itself lies at [0, 0].
  const plan = line.map(createLocalProjection(position).toPlan);
  return nearestPointOnPolyline(plan, [0, 0]).along / polylineLength(plan);
}

function createPattern(
  files: SourceFolder,
  row: PatternRow,
  knownStations: RailStation[],
  lines: RailLine[],
): RailPattern {
  const { id, operator: system, line, direction, service } = row;
  const stations = row.stations.map((code) => `${system}:${code}`);
  const positions = stations.map((station) => {
    const knownStation = knownStations.find((other) => other.id === station);
    if (!knownStation) throw files.createFileError(PATTERNS, `names the unknown station ${station}`);
    return knownStation.position;
  });
  // An unknown line gives an empty list. `traceStations` returns null for it, so it is reported as
  // a gap too.
  const pieces = lines.find((other) => other.system === system && other.line === line)?.pieces ?? [];
  const track = traceStations(pieces, positions);
  if (!track) throw files.createFileError(LINES, `has a gap in the line of ${id}`);
  const hops = row.hops.map(([runS, stopS, basis]) => ({
    runS,
    stopS,
    basis: basis === 'reverse' ? ('reversed' as const) : ('published' as const),
  }));
  return { id, system, line, direction, service, stations, hops, ...track };
}

/**
 * Finds the track that leads through all stations of a pattern, in their order. Returns null if the line's pieces do
 * not connect them.
 */
function traceStations(pieces: LonLat[][], positions: LonLat[]): Pick<RailPattern, 'shape' | 'metres'> | null {
  if (!pieces.length) return null;
  // The middle station is the centre, which keeps the distortion small at both ends of the line.
  const { toPlan, toLonLat } = createLocalProjection(positions[Math.floor(positions.length / 2)]);
  const tracks = pieces.map((piece) => resample(piece.map(toPlan), TRACE_STEP_M));
  const stations = positions.map(toPlan);
  const last = stations.length - 1;
  // The distance is exactly 0 when a pattern starts and ends at the same station, because both
  // positions come from one record. With `last` = 27, the parts run from station 0 to 9, 9 to 18
  // and 18 to 27.
  const isCircular = distance(stations[0], stations[last]) === 0;
  // A circular line is traced in three parts, because the shortest path from a point to itself is empty.
  const partEnds = isCircular ? [0, Math.round(last / 3), Math.round((2 * last) / 3), last] : [0, last];
  const parts = segmentsOf(partEnds).map(([from, to]) => traceLine(tracks, stations[from], stations[to]));
  if (parts.some((part) => !part.length)) return null;
  // Each part starts where the previous one ended, so the first point of later parts is dropped to
  // avoid a duplicate.
  const line = simplifyLine(
    parts.flatMap((part, index) => (index ? part.slice(1) : part)),
    TOLERANCE_M,
  );

  const nearestPoints = stations.map((station) => nearestPointOnPolyline(line, station));
  const metresAlong = nearestPoints.map(({ along }) => along);
  // On a circle, the first and last station are the same point, and the nearest-point search gives
  // both the same place. Setting them to 0 and the full length lets the check of the order below
  // succeed.
  if (isCircular) [metresAlong[0], metresAlong[last]] = [0, polylineLength(line)];
  const areNear = nearestPoints.every((nearest) => nearest.distance <= MAX_STATION_OFFSET_M);
  // The comparison is strict, so two successive stations at the same place along the track also
  // make the result null. This catches a track that runs the wrong way or takes a detour past a
  // later station.
  const areInOrder = segmentsOf(metresAlong).every(([from, to]) => from < to);
  if (!areNear || !areInOrder) return null;
  // Both results start at the first station, so `metres` begins with 0. Stations at 35.2 m and
  // 1240.9 m along the traced line get 0 and 1206.
  return {
    shape: lineBetween(line, metresAlong[0], metresAlong[last]).map(toLonLat),
    metres: metresAlong.map((metres) => Math.round(metres - metresAlong[0])),
  };
}
