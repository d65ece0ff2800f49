import { TAICHUNG_FRAME } from '../../../app/src/airports/taichung/frame';
import type { GolfCourseOutline, GolfKind } from '../../../app/src/airports/taichung/surroundings/golf';
import { centroid, type PolygonSet, type Polyline, signedArea } from '../../../app/src/core/plan';
import { type GolfArea, readTaichungGolfCourse } from '../../lib/city-map';
import { digestOf } from '../../lib/digest';
import { intersectPolygons, subtractPolygons, unionPolygons } from '../../lib/offset';
import { ringsOf } from '../../lib/packing';
import { round2, roundPoint } from '../../lib/plan';
import { MAP_SNAPSHOT_TIME, wayNumberOf } from './extent';
import { cutAlongTerrainTriangles } from './lattice';
import { MAP_LICENCE, wayUrl } from './provenance';

const COURSE_WAY = 101003788;
/** From top to bottom: each layer covers only what those before it leave free. The rough is the rest of the course. */
const LAYERS: Record<GolfKind, GolfArea['kind']> = {
  water: 'water',
  bunker: 'bunker',
  green: 'green',
  fairway: 'fairway',
  rough: 'course',
};

const closeRing = (ring: Polyline) => [...ring, ring[0]];

export function outlineGolfCourse(): GolfCourseOutline {
  const areas = readTaichungGolfCourse();
  const boundary = areas.find(({ kind }) => kind === 'course')!.points;
  const pieces: GolfCourseOutline['pieces'] = [];
  const ways = {} as GolfCourseOutline['source_way_ids'];
  let covered: PolygonSet = [];
  for (const [kind, mapped] of Object.entries(LAYERS) as [GolfKind, string][]) {
    const areasOfKind = areas.filter((area) => area.kind === mapped);
    const surface = subtractPolygons(intersectPolygons(unionPolygons(areasOfKind.map(ringsOf)), [[boundary]]), covered);
    covered = unionPolygons(covered, surface);
    pieces.push(...cutAlongTerrainTriangles(surface).map((rings) => ({ kind, rings: rings.map(closeRing) })));
    // only ponds have ids in the records, so the lists of the other kinds are empty
    ways[kind] = areasOfKind.flatMap(({ id }) => wayNumberOf(id) ?? []);
  }
  return {
    airport: 'RCMQ',
    ...TAICHUNG_FRAME,
    source: {
      url: wayUrl(COURSE_WAY),
      license: MAP_LICENCE,
      accessed: MAP_SNAPSHOT_TIME.slice(0, 10),
      snapshot_sha256: digestOf(areas),
    },
    source_way_ids: ways,
    boundary: closeRing(boundary),
    center: roundPoint(centroid(boundary)),
    area_m2: round2(Math.abs(signedArea(boundary))),
    pieces,
    status: 'public-mapped-exterior-visual-only',
    note: 'Mapped course, fairways, greens and bunkers; tree distribution and relative terrain are visual estimates, no hole numbers or operating access.',
  };
}
