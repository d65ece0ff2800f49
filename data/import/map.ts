/*
 * Projects the map around each airport to metres in that airport's own frame, and writes it in
 * layers. The airfield becomes a readable record, the surroundings become packed ones. The small
 * functions at the end choose the fields of each shape. They receive positions in longitude and
 * latitude, so the ids made from them don't depend on the projection or its rounding.
 */
import type { AirportCode } from '../../app/src/core/capabilities';
import { FRAMES, type Projector, projectorOf } from '../frames';
import { idFromCentre } from '../lib/map-ids';
import type { Shape } from '../lib/packing';
import { roundPoint } from '../lib/plan';
import { classifyRoad } from '../lib/road-classes';
import type { RecordWriter, Subject } from './importer';
import {
  importAreas,
  importLines,
  levelOf,
  type RoadTags,
  STEPS_FOR_PRECISION,
  toRoadFields,
  writeShapes,
} from './map-shapes';
import { OPEN_STREET_MAP } from './origins';
import type { SourceFolder } from './source-folder';

type Tags = RoadTags & { height?: number };

/** Imports each airfield and its immediate surroundings. `lib/airport-map.ts` reads them. */
export const mapSubject: Subject = {
  name: 'map',
  run(files, write) {
    // The airports come from `FRAMES`, so a new entry there also needs its own extracts in `osm/`.
    for (const icao of Object.keys(FRAMES) as AirportCode[]) importAirport(icao, files, write);
  },
};

function importAirport(icao: AirportCode, files: SourceFolder, write: RecordWriter): void {
  const lowerCaseIcao = icao.toLowerCase();
  const projectExactly = projectorOf(icao);
  // Rounding here matters most for the airfield: its text record stores coordinates as they are,
  // without the fixed steps of `writeShapes`.
  const project: Projector = (position) => roundPoint(projectExactly(position));
  const createRecordHead = (layer: string) => ({ about: `${layer} in metres of ${icao}`, sources: [OPEN_STREET_MAP] });
  const read = (layer: string) => files.readMap<Tags>(`osm/${lowerCaseIcao}-${layer}.geojson.gz`);
  const writeLayer = (layer: string, shapes: Shape[]) =>
    writeShapes(write, `${lowerCaseIcao}/${layer}`, createRecordHead(layer), shapes, STEPS_FOR_PRECISION.centimetre);

  const airfieldFile = `osm/${lowerCaseIcao}-aeroway.geojson`;
  const airfield = files.readMap<Tags>(airfieldFile);
  const areas = importAreas(airfield, project, toAirfieldFields);
  // This check precedes the first write for the airport, and the error stops the whole import.
  if (!areas.some(({ kind }) => kind === 'aerodrome'))
    throw files.createFileError(airfieldFile, 'has no outline of the airport');
  write.text(`${lowerCaseIcao}/airfield`, createRecordHead('airfield'), {
    areas,
    lines: importLines(airfield, project, toAirfieldFields),
  });

  // Courtyards are removed before packing, so buildings are stored as plain outlines.
  const buildings = importAreas(read('buildings'), project, toBuildingFields);
  writeLayer(
    'buildings',
    buildings.map(({ holes: _courtyards, ...building }) => building),
  );
  writeLayer('roads', importLines(read('roads'), project, toNearRoadFields));
  // One extract supplies two layers: its polygons become areas, its lines become water lines.
  const water = read('water');
  writeLayer('water-areas', importAreas(water, project, toWaterFields));
  writeLayer('water-lines', importLines(water, project, toWaterFields));
  writeLayer(
    'land',
    importAreas(read('land'), project, (tags) => ({ use: tags.class, detail: tags.subclass })),
  );
}

function toAirfieldFields(tags: Tags, positions: number[][]) {
  return { id: idFromCentre(positions), kind: tags.class, ref: tags.ref };
}

function toBuildingFields({ name, height }: Tags, outline: number[][]) {
  return { id: idFromCentre(outline), name, height };
}

function toNearRoadFields(tags: Tags, line: number[][]) {
  // The order matters: `id` comes after the spread, so it replaces the id from the tags.
  const road = { ...toRoadFields(tags), id: idFromCentre(line) };
  // The class only decides whether the road is kept. It is not stored.
  return classifyRoad(road) && road;
}

function toWaterFields(tags: Tags) {
  return { kind: tags.class, level: levelOf(tags) };
}
