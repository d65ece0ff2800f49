import { Mesh } from 'three';
import { buildAircraftModel } from '../app/src/aircraft/aircraft-model';
import { aircraftProfiles } from '../app/src/aircraft/types/profiles';

// npx tsx tools/aircraft-bench.ts [family …]
// Script time (median) of a family's first model and of a further one, and what the model draws.
const ROUNDS = 9;
const wanted = process.argv.slice(2);
const families = wanted.length > 0 ? wanted : Object.keys(aircraftProfiles);

function medianOf(times: number[]): string {
  return times.sort((a, b) => a - b)[Math.floor(times.length / 2)].toFixed(1);
}

function timed(family: string): number {
  const start = performance.now();
  buildAircraftModel(family);
  return performance.now() - start;
}

// There are more families than shapes that are kept, so each round builds every family anew.
const first = new Map<string, number[]>(families.map((family) => [family, []]));
const next = new Map<string, number[]>(families.map((family) => [family, []]));
for (let round = 0; round <= ROUNDS; round++) {
  for (const family of Object.keys(aircraftProfiles)) {
    const times = [timed(family), timed(family)];
    if (round === 0) continue; // warming up
    first.get(family)?.push(times[0]);
    next.get(family)?.push(times[1]);
  }
}

console.log('family       first ms  next ms  triangles  draw calls');
for (const family of families) {
  const model = buildAircraftModel(family);
  let triangles = 0;
  let draws = 0;
  model.traverse((part) => {
    if (!(part instanceof Mesh)) return;
    const { index, attributes, groups } = part.geometry;
    triangles += (index ?? attributes.position).count / 3;
    draws += Math.max(1, groups.length);
  });
  const times = [medianOf(first.get(family)!).padStart(8), medianOf(next.get(family)!).padStart(8)];
  console.log(family.padEnd(12), ...times, String(triangles).padStart(10), String(draws).padStart(11));
}
