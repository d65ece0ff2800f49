import { Mesh } from 'three';
import { buildAircraftModel } from '../app/src/aircraft/aircraft-model';
import { aircraftProfiles } from '../app/src/aircraft/profiles';

// npx tsx tools/aircraft-bench.ts [family …]: script time (median of warm builds) and triangles for each family
const ROUNDS = 15;
const wanted = process.argv.slice(2);
const families = wanted.length > 0 ? wanted : Object.keys(aircraftProfiles);

for (const family of families) buildAircraftModel(family); // warm up
console.log('family        first ms  median ms  triangles  draw calls');
for (const family of families) {
  const times: number[] = [];
  let model = buildAircraftModel(family);
  for (let round = 0; round < ROUNDS; round++) {
    const start = performance.now();
    model = buildAircraftModel(family);
    times.push(performance.now() - start);
  }
  let triangles = 0;
  let draws = 0;
  model.traverse((part) => {
    if (!(part instanceof Mesh)) return;
    const { index, attributes, groups } = part.geometry;
    triangles += (index ?? attributes.position).count / 3;
    draws += Math.max(1, groups.length);
  });
  const median = times.sort((a, b) => a - b)[Math.floor(ROUNDS / 2)];
  console.log(
    [family.padEnd(12), median.toFixed(1).padStart(9), String(triangles).padStart(10), String(draws).padStart(11)].join(
      ' ',
    ),
  );
}
