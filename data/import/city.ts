import type { AirportCode } from '../../app/src/core/capabilities';
import { FRAMES, type Projector, projectorOf } from '../frames';
import type { Heights } from '../lib/city-map';
import type { Shape } from '../lib/packing';
import { roundPoint } from '../lib/plan';
import type { RecordSource } from '../lib/records';
import type { RecordWriter, Subject } from './importer';
import { areasOf, coursesOf, describeRoad, EXACT, flag, levelOf, type RoadTags, writeShapes } from './map-shapes';
import { HOUSE_NUMBERS, OPEN_STREET_MAP, TAIPEI_BUILDING_MODELS } from './origins';
import type { SourceFolder } from './source-folder';

type HeightTags = { height?: number; levels?: number; floors?: number };
type BuildingTags = HeightTags & { id?: string; name?: string; use?: string; min_height?: number; underground?: 1 };
type SiteTags = BuildingTags & { site: string; mapped_name?: string; kind?: string; estimate?: 1 };

const MAP = [OPEN_STREET_MAP];
const MAP_WITH_FLOORS = [OPEN_STREET_MAP, HOUSE_NUMBERS];
const ASSUMED_FLOOR_M = 3.66; // storey height from which the map extract derives heights

/** Imports the whole city around each airport, for `lib/city-map.ts`. */
export const citySubject: Subject = {
  name: 'city',
  run(from, write) {
    for (const icao of Object.keys(FRAMES) as AirportCode[]) importCity(icao, from, write);
    importSights(from, write);
  },
};

function importCity(icao: AirportCode, from: SourceFolder, write: RecordWriter): void {
  const code = icao.toLowerCase();
  const project = projectorOf(icao);
  const read = <Tags = RoadTags>(layer: string) => from.map<Tags>(`city/${code}-${layer}.geojson.gz`);
  // A decimetre is enough, because the extract's points are rounded to half a metre.
  const keep = (layer: string, shapes: Shape[], sources = MAP, exact = EXACT.decimetre) =>
    writeShapes(write, `${code}/${layer}`, { about: `${layer} in metres of ${icao}`, sources }, shapes, exact);

  const buildings = areasOf(read<BuildingTags>('buildings'), project, (tags) =>
    tags.underground
      ? null
      : { id: tags.id, name: tags.name, use: tags.use, minHeight: tags.min_height, ...heightsOf(tags) },
  );
  keep('buildings', buildings, MAP_WITH_FLOORS);
  keep('roads', coursesOf(read('roads'), project, describeRoad));
  keep('paths', coursesOf(read('paths'), project, describeRoad));
  keep('tracks', coursesOf(read('tracks'), project, describeTrack));
  const water = read('water');
  keep('water-areas', areasOf(water, project, describeWater));
  keep('water-lines', coursesOf(water, project, describeWater));
  keep('land', areasOf(read('land'), project, describeLand));
  keep('doors', readDoors(from, `doors/${code}-doors.csv.gz`, project), [HOUSE_NUMBERS], EXACT.halfMetre);

  if (icao !== 'RCSS') return;
  const surveyed = from.map<{ h: number }>('taipei3d/buildings-songshan.geojson.gz');
  const blocks = areasOf(surveyed, project, ({ h }) => ({ height: h }));
  keep('surveyed-buildings', blocks, [TAIPEI_BUILDING_MODELS]);
}

/** Imports the few objects that were selected by hand. Their records are plain text. */
function importSights(from: SourceFolder, write: RecordWriter): void {
  function keep<Tags>(
    icao: AirportCode,
    layer: string,
    sources: RecordSource[],
    describe: (tags: Tags, project: Projector) => object,
  ): void {
    const code = icao.toLowerCase();
    const exact = projectorOf(icao);
    const project: Projector = (position) => roundPoint(exact(position));
    const features = from.map<Tags>(`city/${code}-${layer}.geojson`);
    const shapes = [areasOf, coursesOf].flatMap((find) => find(features, project, (tags) => describe(tags, project)));
    write.text(`${code}/${layer}`, { about: `${layer} in metres of ${icao}`, sources }, shapes);
  }

  const describeSite = (tags: SiteTags) => ({
    site: tags.site,
    name: tags.name,
    id: tags.id,
    mappedName: tags.mapped_name,
    kind: tags.kind,
    estimate: flag(tags.estimate),
    ...heightsOf(tags),
  });
  keep('RCSS', 'landmarks', MAP_WITH_FLOORS, describeSite);
  keep('RCKH', 'landmarks', MAP_WITH_FLOORS, describeSite);
  keep('RCKH', 'towers', MAP_WITH_FLOORS, describeSite);
  keep<RoadTags>('RCMQ', 'golf', MAP, ({ class: kind, id, name }) => ({ kind, id, name }));
  keep<{ name: string; ways?: string[]; banks: number[][] }>('RCSS', 'river-bridges', MAP, (tags, project) => ({
    name: tags.name,
    ways: tags.ways ?? [],
    banks: tags.banks.map(project),
  }));
}

function heightsOf({ height, levels, floors }: HeightTags): Heights {
  const isAssumed = height && levels && Math.abs(height - levels * ASSUMED_FLOOR_M) < 0.1;
  return { height: isAssumed ? undefined : height, levels, floors };
}

function describeTrack(tags: RoadTags) {
  return { kind: tags.class, ref: tags.ref, service: tags.service, level: levelOf(tags) };
}

function describeWater(tags: RoadTags) {
  return { id: tags.id, kind: tags.class, detail: tags.subclass, name: tags.name, level: levelOf(tags) };
}

function describeLand({ class: use, subclass: detail, name }: RoadTags) {
  return { use, detail, name };
}

/**
 * Reads the house doors in the order of a space-filling curve. Neighbours are then next to each other in the list,
 * which halves the compressed record.
 */
function readDoors(from: SourceFolder, path: string, project: Projector): Shape[] {
  return from
    .table(path, ['lon', 'lat', 'floors'])
    .map(({ lon, lat, floors }) => {
      const position = [Number(lon), Number(lat)];
      from.checkPosition(path, position);
      const point = project(position);
      return { order: placeOnCurve(point), door: { points: [point], floors: Number(floors) || undefined } };
    })
    .sort((left, right) => left.order - right.order)
    .map(({ door }) => door);
}

/** The position of a point along a Hilbert curve that covers a square of 131 km in steps of a metre. */
function placeOnCurve(point: readonly number[]): number {
  const side = 2 ** 17;
  let [x, z] = point.map((metres) => Math.round(metres) + side / 2);
  let along = 0;
  for (let size = side / 2; size >= 1; size /= 2) {
    const right = x & size ? 1 : 0;
    const low = z & size ? 1 : 0;
    along += size * size * ((3 * right) ^ low);
    if (!low) [x, z] = right ? [side - 1 - z, side - 1 - x] : [z, x];
  }
  return along;
}
