import { BufferGeometry, DoubleSide, Float32BufferAttribute, Group, Mesh, MeshStandardMaterial } from 'three';

// Ridges on the horizon, which every airport of the island has in sight; farther ones are higher.
const RIDGES = [
  { distanceM: 9000, heightM: 330, seed: 1.3, color: 0x5d7358 },
  { distanceM: 12_500, heightM: 760, seed: 4.1, color: 0x6b7f74 },
];
const STEPS = 360;

/** Stands in for the land around an airport whose surroundings are not built yet. */
export function createHills(): Group {
  const hills = new Group();
  for (const { distanceM, heightM, seed, color } of RIDGES) {
    const positions: number[] = [];
    const index: number[] = [];
    for (let i = 0; i <= STEPS; i++) {
      const angle = (i / STEPS) * 2 * Math.PI;
      const waves = [3, 7, 16, 37].reduce(
        (sum, n, k) => sum + Math.sin(n * angle + seed * (k + 1) * 2.1) / (1 + 1.15 * k),
        0,
      );
      const top = heightM * Math.max(0.04, 0.45 + 0.32 * waves);
      const [x, z] = [distanceM * Math.cos(angle), distanceM * Math.sin(angle)];
      positions.push(x, -20, z, x * 1.06, top, z * 1.06);
      if (i < STEPS) index.push(2 * i, 2 * i + 1, 2 * i + 2, 2 * i + 1, 2 * i + 3, 2 * i + 2);
    }
    const geometry = new BufferGeometry().setAttribute('position', new Float32BufferAttribute(positions, 3));
    geometry.setIndex(index);
    geometry.computeVertexNormals();
    hills.add(new Mesh(geometry, new MeshStandardMaterial({ color, roughness: 1, side: DoubleSide })));
  }
  return hills;
}
