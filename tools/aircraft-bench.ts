import { Mesh } from 'three';
import { buildAircraftModel } from '../app/src/aircraft/aircraft-model';
import { aircraftProfiles } from '../app/src/aircraft/profiles';

// npx tsx tools/aircraft-bench.ts [family …]
// Script time (median) of a type's first model and of a further one, and what the model draws.
const ROUNDS = 9;
const wanted = process.argv.slice(2);
const families = wanted.length > 0 ? wanted : Object.keys(aircraftProfiles);

function medianMs(run: (round: number) => void): string {
  const times = Array.from({ length: ROUNDS }, (_, round) => {
    const start = performance.now();
    run(round);
    return performance.now() - start;
  });
  return times.sort((a, b) => a - b)[Math.floor(ROUNDS / 2)].toFixed(1);
}

for (const family of families) buildAircraftModel(family); // warm up
console.log('family       first ms  next ms  triangles  draw calls');
for (const family of families) {
  // hyphens do not change the family, but each spelling is a type of its own and shares no shape with another
  const first = medianMs((round) => buildAircraftModel(family + '-'.repeat(round + 1)));
  const model = buildAircraftModel(family);
  const next = medianMs(() => buildAircraftModel(family));
  let triangles = 0;
  let draws = 0;
  model.traverse((part) => {
    if (!(part instanceof Mesh)) return;
    const { index, attributes, groups } = part.geometry;
    triangles += (index ?? attributes.position).count / 3;
    draws += Math.max(1, groups.length);
  });
  const figures = [first.padStart(8), next.padStart(8), String(triangles).padStart(10), String(draws).padStart(11)];
  console.log(family.padEnd(12), figures.join(' '));
}
