import type { AirportCode } from '../../app/src/core/capabilities';
import { FRAMES, type Projector, projectorOf } from '../frames';
import { mapId } from '../lib/map-ids';
import type { Shape } from '../lib/packing';
import { roundPoint } from '../lib/plan';
import { classifyRoad } from '../lib/road-classes';
import type { RecordWriter, Subject } from './importer';
import { areasOf, coursesOf, describeRoad, EXACT, levelOf, type RoadTags, writeShapes } from './map-shapes';
import { OPEN_STREET_MAP } from './origins';
import type { SourceFolder } from './source-folder';

type Tags = RoadTags & { height?: number };

/** Imports each airfield and its immediate surroundings, for `lib/airport-map.ts`. */
export const mapSubject: Subject = {
  name: 'map',
  run(from, write) {
    for (const icao of Object.keys(FRAMES) as AirportCode[]) importAirport(icao, from, write);
  },
};

function importAirport(icao: AirportCode, from: SourceFolder, write: RecordWriter): void {
  const code = icao.toLowerCase();
  const exact = projectorOf(icao);
  const project: Projector = (position) => roundPoint(exact(position));
  const head = (layer: string) => ({ about: `${layer} in metres of ${icao}`, sources: [OPEN_STREET_MAP] });
  const read = (layer: string) => from.map<Tags>(`osm/${code}-${layer}.geojson.gz`);
  const keep = (layer: string, shapes: Shape[]) =>
    writeShapes(write, `${code}/${layer}`, head(layer), shapes, EXACT.centimetre);

  const airfieldFile = `osm/${code}-aeroway.geojson`;
  const airfield = from.map<Tags>(airfieldFile);
  const areas = areasOf(airfield, project, describeAirfield);
  if (!areas.some(({ kind }) => kind === 'aerodrome')) throw from.broken(airfieldFile, 'has no outline of the airport');
  write.text(`${code}/airfield`, head('airfield'), { areas, lines: coursesOf(airfield, project, describeAirfield) });

  const buildings = areasOf(read('buildings'), project, describeBuilding);
  keep(
    'buildings',
    buildings.map(({ holes: _courtyards, ...building }) => building),
  );
  keep('roads', coursesOf(read('roads'), project, describeNearRoad));
  const water = read('water');
  keep('water-areas', areasOf(water, project, describeWater));
  keep('water-lines', coursesOf(water, project, describeWater));
  keep(
    'land',
    areasOf(read('land'), project, (tags) => ({ use: tags.class, detail: tags.subclass })),
  );
}

function describeAirfield(tags: Tags, positions: number[][]) {
  return { id: mapId(positions), kind: tags.class, ref: tags.ref };
}

function describeBuilding({ name, height }: Tags, outline: number[][]) {
  return { id: mapId(outline), name, height };
}

function describeNearRoad(tags: Tags, line: number[][]) {
  const road = { ...describeRoad(tags), id: mapId(line) };
  return classifyRoad(road) && road;
}

function describeWater(tags: Tags) {
  return { kind: tags.class, level: levelOf(tags) };
}
