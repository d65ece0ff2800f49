import type { Shape } from '../lib/packing';
import type { Subject } from './importer';
import { areasOf, coursesOf, EXACT, flag, UNPROJECTED, writeShapes } from './map-shapes';
import { OPEN_STREET_MAP } from './origins';

type Tags = { class: string; name?: string; taiwan?: boolean };

const MAIN_ROADS = new Set(['motorway', 'trunk', 'primary']);

/** The coast, main roads and towns of all Taiwan; `lib/island-map.ts` reads them. */
export const islandSubject: Subject = {
  name: 'island',
  run(from, write) {
    const head = (what: string) => ({ about: `${what}, in longitude and latitude`, sources: [OPEN_STREET_MAP] });
    const keep = (name: string, shapes: Shape[]) => writeShapes(write, name, head(name), shapes, EXACT.microdegree);

    const land = from.map<Tags>('island/land-osm.geojson.gz');
    keep(
      'land',
      areasOf(land, UNPROJECTED, ({ taiwan }) => ({ taiwan: flag(taiwan) })),
    );
    const lines = from.map<Tags>('island/osm-lines.geojson.gz');
    keep(
      'main-roads',
      coursesOf(lines, UNPROJECTED, ({ class: kind }) => (MAIN_ROADS.has(kind) ? { kind } : null)),
    );
    const areas = from.map<Tags>('island/osm-areas.geojson.gz');
    keep(
      'built-up',
      areasOf(areas, UNPROJECTED, (tags) => (tags.class === 'residential' ? {} : null)),
    );
    const towns = from.map<Tags>('island/osm-places.geojson').map(({ properties, geometry }) => ({
      name: properties.name,
      kind: properties.class,
      position: geometry.coordinates,
    }));
    write.text('towns', head('cities, towns and districts'), towns);
  },
};
