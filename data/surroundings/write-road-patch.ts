import { execFileSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { REPOSITORY } from '../lib/sources';
import { taoyuanSurroundingRoads } from './taoyuan-roads';

// npx tsx data/surroundings/write-road-patch.ts: renews the table of bridges that the Taoyuan scene carries. Needed
// when the road extract changes; the numbers follow from the places of the bridges.
const FILE = 'app/src/airports/taoyuan/roads/patch.ts';

// Bridges that the open map takes for ordinary roads.
const PROMOTED = [291356413, 304360905, 700888092, 1165572963, 1165572966];

const bridges = new Set(
  taoyuanSurroundingRoads()
    .filter(({ bridge }) => bridge)
    .map((road) => road.source_way!),
);
const railings = [...bridges].sort((left, right) => left - right);

writeFileSync(
  join(REPOSITORY, FILE),
  `import type { RoadPatch } from '../../scene/blocks/road-surfaces';

/** What the mapped roads round Taoyuan airport lack; written by data/surroundings/write-road-patch.ts. */
export const taoyuanRoadPatch: RoadPatch = {
  add: [],
  promote: [${PROMOTED.join(', ')}], // numbers of the open map, which our extract does not carry
  // biome-ignore format: one long list of way numbers
  railings: [
${chunk(railings, 8)
  .map((row) => `    ${row.join(', ')},`)
  .join('\n')}
  ],
};
`,
);
execFileSync('npx', ['biome', 'check', '--write', FILE], { cwd: REPOSITORY, stdio: 'inherit' });

function chunk<Item>(items: readonly Item[], size: number): Item[][] {
  return Array.from({ length: Math.ceil(items.length / size) }, (_, index) =>
    items.slice(index * size, (index + 1) * size),
  );
}
