/*
 * Converts map extracts of Taiwan to packed layers and a readable list of towns, and adds the
 * coasts around it from an npm package. Coordinates stay in longitude and latitude, so
 * `UNPROJECTED` takes the place of a projection. For the map layers, a callback chooses the fields
 * of each shape, or returns null to drop it. The surrounding coasts are clipped to a fixed frame
 * and stored in coarser steps than the other layers.
 */
import { createRequire } from 'node:module';
import polygonClipping, { type Polygon, type Ring } from 'polygon-clipping';
import { feature } from 'topojson-client';
import { withoutClosingPoint } from '../../app/src/core/plan';
import type { Shape } from '../lib/packing';
import type { Subject } from './importer';
import { importAreas, importLines, STEPS_FOR_PRECISION, trueOrUndefined, UNPROJECTED, writeShapes } from './map-shapes';
import { NATURAL_EARTH, OPEN_STREET_MAP } from './origins';
import { type MapFeature, polygonsOf } from './source-folder';

type Tags = { class: string; name?: string; taiwan?: boolean };

const REGION = { west: 104.5, east: 140.5, south: 9.5, north: 40.5 };
const REGION_STEPS = 1e4; // per degree: a precision of about 10 m
const MAIN_ROADS = new Set(['motorway', 'trunk', 'primary']);

/** Imports the coast, main roads and towns of Taiwan. `lib/island-map.ts` reads them. */
export const islandSubject: Subject = {
  name: 'island',
  run(files, write) {
    const createRecordHead = (what: string) => ({
      about: `${what}, in longitude and latitude`,
      sources: [OPEN_STREET_MAP],
    });
    // The layer's name serves both as the file name and as the start of the record's description.
    const writeLayer = (name: string, shapes: Shape[]) =>
      writeShapes(write, name, createRecordHead(name), shapes, STEPS_FOR_PRECISION.microdegree);

    const land = files.readMap<Tags>('island/land-osm.geojson.gz');
    writeLayer(
      'land',
      importAreas(land, UNPROJECTED, ({ taiwan }) => ({ taiwan: trueOrUndefined(taiwan) })),
    );
    const lines = files.readMap<Tags>('island/osm-lines.geojson.gz');
    writeLayer(
      'main-roads',
      importLines(lines, UNPROJECTED, ({ class: kind }) => (MAIN_ROADS.has(kind) ? { kind } : null)),
    );
    // An empty object keeps the shape without any fields, while null drops it.
    const areas = files.readMap<Tags>('island/osm-areas.geojson.gz');
    writeLayer(
      'built-up',
      importAreas(areas, UNPROJECTED, (tags) => (tags.class === 'residential' ? {} : null)),
    );
    // The positions are copied as they are. As a text record, each town stays on its own line
    // while it fits the line length, so single entries are easy to correct.
    const towns = files.readMap<Tags>('island/osm-places.geojson').map(({ properties, geometry }) => ({
      name: properties.name,
      kind: properties.class,
      position: geometry.coordinates,
    }));
    const region = {
      about: 'coasts of the neighbouring countries, in longitude and latitude',
      sources: [NATURAL_EARTH],
    };
    writeShapes(write, 'region', region, readLandAroundTaiwan(), REGION_STEPS);
    write.text('towns', createRecordHead('cities, towns and districts'), towns);
  },
};

/**
 * Reads the coasts of the neighbouring countries from the npm package world-atlas. The source folder does not contain
 * them.
 */
function readLandAroundTaiwan(): Shape[] {
  const world = createRequire(import.meta.url)('world-atlas/land-10m.json') as Parameters<typeof feature>[0];
  const { features } = feature(world, world.objects.land) as unknown as { features: MapFeature[] };
  const { west, east, south, north } = REGION;
  const isInRegion = ([longitude, latitude]: number[]) =>
    longitude > west && longitude < east && latitude > south && latitude < north;
  // The ring may stay open, because polygon-clipping closes it. The rings it returns are closed,
  // hence `withoutClosingPoint` below.
  const frame: Ring = [
    [west, south],
    [east, south],
    [east, north],
    [west, north],
  ];
  // The filter keeps a polygon only if a point of its outline lies strictly inside the region,
  // which spares distant land the costly clipping. Clipping can cut one polygon into several, so
  // its result is flattened too. In each piece, the first ring is the outline and the rest are
  // holes.
  return features
    .flatMap(({ geometry }) => polygonsOf(geometry) as Polygon[])
    .filter(([outline]) => outline.some(isInRegion))
    .flatMap((rings) => polygonClipping.intersection(rings, [frame]))
    .map(([outline, ...lakes]) => ({ points: withoutClosingPoint(outline), holes: lakes.map(withoutClosingPoint) }));
}
