/*
 * Cuts the mapped railways down to the surroundings of one airport, in scene metres. Every track
 * gets the code of its line from its class and name, and tracks without a code are left out.
 * Tracks are split at the bounds, whereas a platform that reaches inside them is kept whole.
 * Underground halls come from a building map that is read for RCSS only.
 */
import { type PlanPoint, withoutClosingPoint } from '../../../app/src/core/plan';
import { projectorOf } from '../../frames';
import { splitLineAtBounds } from '../../lib/core-bounds';
import { roundPoint } from '../../lib/plan';
import { type MappedRail, type MappedTrack, RAIL_BOUNDS } from '../../rail/scene/mapped-rail';
import { polygonsOf, polylinesOf, type SourceFolder } from '../source-folder';

type TrackProperties = { class: string; name?: string; level: MappedTrack['level']; service?: string };

// Names of metro tracks on the map, with the system and line that they belong to. "APM" is Taoyuan's people mover.
const METRO_CODES_BY_NAME: [RegExp, string][] = [
  [/機場捷運/, 'TYMC:A'],
  [/文湖線/, 'TRTC:BR'],
  [/淡水信義線|新北投/, 'TRTC:R'],
  [/松山新店線|小碧潭/, 'TRTC:G'],
  [/中和新蘆線/, 'TRTC:O'],
  [/板南線/, 'TRTC:BL'],
  [/紅線/, 'KRTC:R'],
  [/橘線/, 'KRTC:O'],
  [/^輕軌/, 'KLRT:C'],
  [/旅客自動電車/, 'APM'],
];
/**
 * The two tunnels are listed because their names lack the words for high-speed rail. Without them,
 * their tracks would count as TRA.
 */
const HIGH_SPEED = /高速鐵路|迴龍隧道|龜山隧道/;
const IGNORED_NAMES = /小火車|特種支線/;

function railwayCodeOf({ class: kind, name = '' }: TrackProperties): string | null {
  // The first matching pattern wins. A metro track with no name or an unlisted one gets null and
  // is dropped, whereas a track of class "rail" falls back to TRA below.
  if (kind !== 'rail') return METRO_CODES_BY_NAME.find(([pattern]) => pattern.test(name))?.[1] ?? null;
  if (IGNORED_NAMES.test(name)) return null;
  return HIGH_SPEED.test(name) ? 'THSR' : 'TRA';
}

/** Reads all mapped tracks and platforms near an airport and converts them to scene metres. */
export function readMappedRail(files: SourceFolder, icao: keyof typeof RAIL_BOUNDS): MappedRail {
  const project = projectorOf(icao);
  const toPlan = (positions: number[][]) => positions.map((position) => roundPoint(project(position)));
  const bounds = RAIL_BOUNDS[icao];
  const tracks = files.readMap<TrackProperties>('rail/tracks-osm.geojson.gz').flatMap(({ properties, geometry }) => {
    const line = railwayCodeOf(properties);
    if (!line) return [];
    const { name, level, service } = properties;
    // One line can leave the bounds and return, which gives several tracks with the same
    // properties. Points are rounded again after the cut, so that the result is rounded whatever
    // points the cut returns.
    return polylinesOf(geometry)
      .flatMap((points) => splitLineAtBounds(toPlan(points), bounds).inside)
      .map((points) => ({ line, name, level, service, points: points.map(roundPoint) }));
  });
  // Only the outer ring of a polygon is used; holes are ignored.
  const platforms = files
    .readMap<{ near: string[] }>('rail/platforms-osm.geojson.gz')
    .flatMap(({ properties: { near: stationIds }, geometry }) =>
      polygonsOf(geometry)
        .map(([outline]) => ({ near: stationIds, ring: withoutClosingPoint(toPlan(outline)) }))
        .filter(({ ring }) => splitLineAtBounds(ring, bounds).inside.length),
    );
  return { tracks, platforms, halls: icao === 'RCSS' ? readUndergroundHalls(files, toPlan) : [] };
}

/**
 * Takes the caller's conversion so that halls share the frame of the tracks. Buildings without a
 * name or an underground mark are skipped.
 */
function readUndergroundHalls(
  files: SourceFolder,
  toPlan: (positions: number[][]) => PlanPoint[],
): MappedRail['halls'] {
  return files
    .readMap<{ id: string; name?: string; underground?: number }>('city/rcss-buildings.geojson.gz')
    .flatMap(({ properties: { id, name, underground }, geometry }) =>
      underground && name
        ? polygonsOf(geometry).map(([outline]) => ({ id, name, ring: withoutClosingPoint(toPlan(outline)) }))
        : [],
    );
}
