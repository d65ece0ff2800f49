import { Mesh } from 'three';
import { buildAircraftModel } from '../app/src/aircraft/aircraft-model';
import { aircraftProfiles } from '../app/src/aircraft/types/profiles';

// Usage: npx tsx tools/aircraft-bench.ts [family …]
// Prints how long the first and the second model of each aircraft family take to build (medians in milliseconds), and
// how many triangles and draw calls a model needs.
const ROUNDS = 9;
const requestedFamilies = process.argv.slice(2);
const families = requestedFamilies.length > 0 ? requestedFamilies : Object.keys(aircraftProfiles);

function formatMedian(times: number[]): string {
  return times.sort((a, b) => a - b)[Math.floor(times.length / 2)].toFixed(1);
}

function measureBuildMs(family: string): number {
  const start = performance.now();
  buildAircraftModel(family);
  return performance.now() - start;
}

// The app caches the shapes of only 16 families, and there are more. Each round builds all of them, so that the first
// model of a family never finds its shape in the cache.
const firstModelMs = new Map<string, number[]>(families.map((family) => [family, []]));
const secondModelMs = new Map<string, number[]>(families.map((family) => [family, []]));
for (let round = 0; round <= ROUNDS; round++) {
  for (const family of Object.keys(aircraftProfiles)) {
    const times = [measureBuildMs(family), measureBuildMs(family)];
    if (round === 0) continue; // the first round only warms up the JavaScript engine
    firstModelMs.get(family)?.push(times[0]);
    secondModelMs.get(family)?.push(times[1]);
  }
}

console.log('family       first ms  next ms  triangles  draw calls');
for (const family of families) {
  const model = buildAircraftModel(family);
  let triangles = 0;
  let drawCalls = 0;
  model.traverse((part) => {
    if (!(part instanceof Mesh)) return;
    const { index, attributes, groups } = part.geometry;
    triangles += (index ?? attributes.position).count / 3;
    drawCalls += Math.max(1, groups.length);
  });
  const times = [
    formatMedian(firstModelMs.get(family)!).padStart(8),
    formatMedian(secondModelMs.get(family)!).padStart(8),
  ];
  console.log(family.padEnd(12), ...times, String(triangles).padStart(10), String(drawCalls).padStart(11));
}
