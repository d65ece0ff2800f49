/*
 * Rebuilds the road patch as TypeScript source: it collects the way numbers of bridges, sorts
 * them, fills a text template and overwrites the old file, which Biome then formats.
 */
import { execFileSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { REPOSITORY } from '../lib/sources';
import { taoyuanSurroundingRoads, VIADUCTS_MAPPED_AS_ROADS } from './taoyuan-roads';

// npx tsx data/surroundings/write-road-patch.ts: regenerates the table of bridges in the code of the Taoyuan scene. Run
// it after the map's roads have changed.
const FILE = 'app/src/airports/taoyuan/roads/patch.ts';

/**
 * Pieces of one way share a number, so the set keeps one entry. Promoted ways get railings too.
 */
const bridges = new Set(
  taoyuanSurroundingRoads()
    .filter(({ bridge, source_way }) => bridge || VIADUCTS_MAPPED_AS_ROADS.includes(source_way!))
    .map((road) => road.source_way!),
);
const railings = [...bridges].sort((left, right) => left - right);

writeFileSync(
  join(REPOSITORY, FILE),
  `import type { RoadPatch } from '../../../scene/blocks/roads/surfaces';

/** Corrections to the mapped roads around Taoyuan airport. data/surroundings/write-road-patch.ts writes them. */
export const taoyuanRoadPatch: RoadPatch = {
  add: [],
  promote: [${VIADUCTS_MAPPED_AS_ROADS.join(', ')}],
  // biome-ignore format: one long list of way numbers
  railings: [
${chunk(railings, 8)
  .map((row) => `    ${row.join(', ')},`)
  .join('\n')}
  ],
};
`,
);
// Needs the written file on disk. If Biome fails, this throws, but the new file stays.
execFileSync('npx', ['biome', 'check', '--write', FILE], { cwd: REPOSITORY, stdio: 'inherit' });

function chunk<Item>(items: readonly Item[], size: number): Item[][] {
  // The last row may be shorter: 20 items make rows of 8, 8 and 4.
  return Array.from({ length: Math.ceil(items.length / size) }, (_, index) =>
    items.slice(index * size, (index + 1) * size),
  );
}
