import type { AirportCode } from '../../app/src/core/capabilities';
import { FRAMES, type Projector, projectorOf } from '../frames';
import type { Heights } from '../lib/city-map';
import type { Shape } from '../lib/packing';
import { roundPoint } from '../lib/plan';
import type { RecordSource } from '../lib/records';
import type { RecordWriter, Subject } from './importer';
import {
  importAreas,
  importLines,
  levelOf,
  type RoadTags,
  STEPS_FOR_PRECISION,
  toRoadFields,
  trueOrUndefined,
  writeShapes,
} from './map-shapes';
import { HOUSE_NUMBERS, OPEN_STREET_MAP, TAIPEI_BUILDING_MODELS } from './origins';
import type { SourceFolder } from './source-folder';

type HeightTags = { height?: number; levels?: number; floors?: number };
type BuildingTags = HeightTags & { id?: string; name?: string; use?: string; min_height?: number; underground?: 1 };
type SiteTags = BuildingTags & { site: string; mapped_name?: string; kind?: string; estimate?: 1 };

const MAP = [OPEN_STREET_MAP];
const MAP_WITH_FLOORS = [OPEN_STREET_MAP, HOUSE_NUMBERS];
// The map extract estimates the heights of some buildings with this storey height. Such heights are not imported.
const ASSUMED_FLOOR_M = 3.66;

/** Imports the whole city around each airport, for `lib/city-map.ts`. */
export const citySubject: Subject = {
  name: 'city',
  run(files, write) {
    for (const icao of Object.keys(FRAMES) as AirportCode[]) importCity(icao, files, write);
    importSelectedObjects(files, write);
  },
};

function importCity(icao: AirportCode, files: SourceFolder, write: RecordWriter): void {
  const lowerCaseIcao = icao.toLowerCase();
  const project = projectorOf(icao);
  const read = <Tags = RoadTags>(layer: string) => files.readMap<Tags>(`city/${lowerCaseIcao}-${layer}.geojson.gz`);
  // A decimetre is precise enough, because the points of the map extract are rounded to half a metre.
  const writeLayer = (layer: string, shapes: Shape[], sources = MAP, stepsPerMetre = STEPS_FOR_PRECISION.decimetre) =>
    writeShapes(
      write,
      `${lowerCaseIcao}/${layer}`,
      { about: `${layer} in metres of ${icao}`, sources },
      shapes,
      stepsPerMetre,
    );

  const buildings = importAreas(read<BuildingTags>('buildings'), project, (tags) =>
    tags.underground
      ? null
      : { id: tags.id, name: tags.name, use: tags.use, minHeight: tags.min_height, ...readHeights(tags) },
  );
  writeLayer('buildings', buildings, MAP_WITH_FLOORS);
  writeLayer('roads', importLines(read('roads'), project, toRoadFields));
  writeLayer('paths', importLines(read('paths'), project, toRoadFields));
  writeLayer('tracks', importLines(read('tracks'), project, toTrackFields));
  const water = read('water');
  writeLayer('water-areas', importAreas(water, project, toWaterFields));
  writeLayer('water-lines', importLines(water, project, toWaterFields));
  writeLayer('land', importAreas(read('land'), project, toLandFields));
  writeLayer(
    'doors',
    readAddresses(files, `doors/${lowerCaseIcao}-doors.csv.gz`, project),
    [HOUSE_NUMBERS],
    STEPS_FOR_PRECISION.halfMetre,
  );

  if (icao !== 'RCSS') return;
  const surveyed = files.readMap<{ h: number }>('taipei3d/buildings-songshan.geojson.gz');
  const blocks = importAreas(surveyed, project, ({ h }) => ({ height: h }));
  writeLayer('surveyed-buildings', blocks, [TAIPEI_BUILDING_MODELS]);
}

/**
 * Imports the few objects that were selected by hand. Their records are plain text, so that they can be read and
 * corrected.
 */
function importSelectedObjects(files: SourceFolder, write: RecordWriter): void {
  function writeLayer<Tags>(
    icao: AirportCode,
    layer: string,
    sources: RecordSource[],
    describe: (tags: Tags, project: Projector) => object,
  ): void {
    const lowerCaseIcao = icao.toLowerCase();
    const projectExactly = projectorOf(icao);
    const project: Projector = (position) => roundPoint(projectExactly(position));
    const features = files.readMap<Tags>(`city/${lowerCaseIcao}-${layer}.geojson`);
    const shapes = [importAreas, importLines].flatMap((find) =>
      find(features, project, (tags) => describe(tags, project)),
    );
    write.text(`${lowerCaseIcao}/${layer}`, { about: `${layer} in metres of ${icao}`, sources }, shapes);
  }

  const describeSite = (tags: SiteTags) => ({
    site: tags.site,
    name: tags.name,
    id: tags.id,
    mappedName: tags.mapped_name,
    kind: tags.kind,
    estimate: trueOrUndefined(tags.estimate),
    ...readHeights(tags),
  });
  writeLayer('RCSS', 'landmarks', MAP_WITH_FLOORS, describeSite);
  writeLayer('RCKH', 'landmarks', MAP_WITH_FLOORS, describeSite);
  writeLayer('RCKH', 'towers', MAP_WITH_FLOORS, describeSite);
  writeLayer<RoadTags>('RCMQ', 'golf', MAP, ({ class: kind, id, name }) => ({ kind, id, name }));
  writeLayer<{ name: string; ways?: string[]; banks: number[][] }>('RCSS', 'river-bridges', MAP, (tags, project) => ({
    name: tags.name,
    ways: tags.ways ?? [],
    banks: tags.banks.map(project),
  }));
}

function readHeights({ height, levels, floors }: HeightTags): Heights {
  const isAssumed = height && levels && Math.abs(height - levels * ASSUMED_FLOOR_M) < 0.1;
  return { height: isAssumed ? undefined : height, levels, floors };
}

function toTrackFields(tags: RoadTags) {
  return { kind: tags.class, ref: tags.ref, service: tags.service, level: levelOf(tags) };
}

function toWaterFields(tags: RoadTags) {
  return { id: tags.id, kind: tags.class, detail: tags.subclass, name: tags.name, level: levelOf(tags) };
}

function toLandFields({ class: use, subclass: detail, name }: RoadTags) {
  return { use, detail, name };
}

/**
 * Reads the addresses and sorts them along a space-filling curve. Neighbours are then next to each other in the list,
 * which halves the size of the compressed record.
 */
function readAddresses(files: SourceFolder, path: string, project: Projector): Shape[] {
  return files
    .readTable(path, ['lon', 'lat', 'floors'])
    .map(({ lon, lat, floors }) => {
      const position = [Number(lon), Number(lat)];
      files.checkPosition(path, position);
      const point = project(position);
      return { order: hilbertIndexOf(point), door: { points: [point], floors: Number(floors) || undefined } };
    })
    .sort((left, right) => left.order - right.order)
    .map(({ door }) => door);
}

/** The order, from 0 to 3, in which a Hilbert curve passes through the quarters of a square. */
const QUARTERS_BEFORE = { upper: { left: 0, right: 3 }, lower: { left: 1, right: 2 } };

/** Returns the position of a point along a Hilbert curve, which covers a square of 131 km in steps of a metre. */
function hilbertIndexOf(point: readonly number[]): number {
  const side = 2 ** 17;
  let [x, z] = point.map((metres) => Math.round(metres) + side / 2);
  let hilbertIndex = 0;
  // Each step finds the quarter of the square that contains the point, and goes on within this quarter.
  for (let quarterSide = side / 2; quarterSide >= 1; quarterSide /= 2) {
    const isRight = (x & quarterSide) !== 0;
    const isLower = (z & quarterSide) !== 0;
    const { left, right } = isLower ? QUARTERS_BEFORE.lower : QUARTERS_BEFORE.upper;
    const pointsInQuarter = quarterSide * quarterSide;
    hilbertIndex += pointsInQuarter * (isRight ? right : left);
    // In the upper quarters the curve is mirrored at a diagonal, so the point is mirrored back.
    if (!isLower && isRight) [x, z] = [side - 1 - z, side - 1 - x];
    if (!isLower && !isRight) [x, z] = [z, x];
  }
  return hilbertIndex;
}
