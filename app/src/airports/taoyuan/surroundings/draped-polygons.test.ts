/*
 * Drapes one triangle over wavy terrain and walks the resulting triangles, summing their plan
 * areas to detect gaps or overlaps and comparing each centre with the ground to detect folds left
 * uncut.
 */
import { expect, test } from 'vitest';
import type { PolygonSet } from '../../../core/plan';
import { drapePolygonsOnTerrain } from './draped-polygons';
import { createTaoyuanTerrain } from './terrain';

test('a draped field covers its outline and follows the ground everywhere, also between its corners', () => {
  const columns = 61;
  // Samples lie between 50 and 110, not at 0, where draping skips the cuts.
  const heights = Array.from({ length: columns ** 2 }, (_, i) => 80 + 30 * Math.sin(i % columns) * Math.cos(i / 300));
  const { height } = createTaoyuanTerrain(
    { meta: { core_bounds: [0, 0, 0, 0] }, waterSurface: [], horizon: { waterSurface: [] } },
    {
      bounds: [-3000, 3000, -3000, 3000],
      columns,
      rows: columns,
      step: 100,
      heights,
      airport_elevation: 0,
      source: '',
    },
  );
  const field: PolygonSet = [
    [
      [
        [710, 20],
        [1330, 90],
        [940, 700],
      ],
    ],
  ];
  const { array } = drapePolygonsOnTerrain(field, height).getAttribute('position');
  let area = 0;
  for (let at = 0; at < array.length; at += 9) {
    const [ax, ay, az, bx, by, bz, cx, cy, cz] = array.slice(at, at + 9) as unknown as number[];
    const twice = (bz! - az!) * (cx! - ax!) - (bx! - ax!) * (cz! - az!);
    expect(twice).toBeGreaterThan(-0.01); // faces up
    area += twice / 2;
    // Corners are placed on the ground anyway; only a triangle that crosses no fold also matches
    // it at its centre.
    const middle = height((ax! + bx! + cx!) / 3, (az! + bz! + cz!) / 3);
    expect((ay! + by! + cy!) / 3).toBeCloseTo(middle - 0.01, 2);
  }
  // Half the cross product of the edges (620, 70) and (230, 680) is 202,750 m²; precision −1
  // allows a difference below 5.
  expect(area).toBeCloseTo(0.5 * (620 * 680 - 70 * 230), -1);
});
