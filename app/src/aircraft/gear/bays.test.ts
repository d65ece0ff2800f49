/*
 * Checks that the gear wells stay hidden from viewers above the aircraft. visibleWell projects the
 * triangles of a model onto a grid of pixels and compares their distances in each pixel. The wells
 * must be drawn first, because the other parts only delete pixels that a well has filled.
 */
import { Mesh, type Object3D, Vector3 } from 'three';
import { expect, test } from 'vitest';
import { buildAircraftModel } from '../aircraft-model';
import type { AircraftFamily } from '../types/families';
import { aircraftProfiles } from '../types/profiles';

const PIXEL_M = 0.05;
const EDGE_PIXELS = 3; // pixels along the edge of a well that may show either the well or the skin

/**
 * Draws the model from far away, from the right, at an angle in degrees above the horizon. Returns in how many pixels a
 * well is in front.
 */
function visibleWell(model: Object3D, elevationDeg: number): number {
  const elevation = (elevationDeg * Math.PI) / 180;
  const towards = new Vector3(0, Math.sin(elevation), Math.cos(elevation));
  const up = new Vector3(0, Math.cos(elevation), -Math.sin(elevation));
  const wells = new Map<number, number>(); // distance towards the viewer, by pixel
  const corners = [new Vector3(), new Vector3(), new Vector3()];

  const draw = (mesh: Mesh, onPixel: (pixel: number, near: number) => void) => {
    const { index, attributes } = mesh.geometry;
    for (let i = 0; i < (index ?? attributes.position).count; i += 3) {
      const [a, b, c] = corners.map((corner, k) => {
        corner.fromBufferAttribute(attributes.position, index ? index.getX(i + k) : i + k);
        corner.applyMatrix4(mesh.matrixWorld);
        // The place in the picture is in pixels, the distance towards the viewer in metres.
        return [corner.x / PIXEL_M, corner.dot(up) / PIXEL_M, corner.dot(towards)];
      });
      // Twice the signed area. Its sign cancels out in u and v, so triangles that face away are
      // drawn too. Those seen edge-on are skipped, as they would lead to a division by zero.
      const area = (b[0] - a[0]) * (c[1] - a[1]) - (b[1] - a[1]) * (c[0] - a[0]);
      if (Math.abs(area) < 1e-9) continue;
      const last = [Math.max(a[0], b[0], c[0]), Math.max(a[1], b[1], c[1])];
      for (let x = Math.ceil(Math.min(a[0], b[0], c[0])); x <= last[0]; x++) {
        for (let y = Math.ceil(Math.min(a[1], b[1], c[1])); y <= last[1]; y++) {
          const u = ((x - a[0]) * (c[1] - a[1]) - (y - a[1]) * (c[0] - a[0])) / area;
          const v = ((b[0] - a[0]) * (y - a[1]) - (b[1] - a[1]) * (x - a[0])) / area;
          // The tolerance keeps pixels exactly on an edge, so that rounding opens no crack between
          // two triangles.
          if (Math.min(u, v, 1 - u - v) < -1e-6) continue;
          // Column and row make one key: x = 3 and y = -20 give 299980.
          onPixel(x * 1e5 + y, a[2] + u * (b[2] - a[2]) + v * (c[2] - a[2]));
        }
      }
    }
  };

  const well = model.getObjectByName('Recessed gear wells');
  if (!(well instanceof Mesh)) return 0;
  draw(well, (pixel, near) => wells.set(pixel, Math.max(near, wells.get(pixel) ?? -Infinity)));
  model.traverse((part) => {
    if (!(part instanceof Mesh) || part === well) return;
    draw(part, (pixel, near) => {
      // Where no well was drawn, nothing is nearer than Infinity. At equal distance the well still
      // counts as visible.
      if (near > (wells.get(pixel) ?? Infinity)) wells.delete(pixel);
    });
  });
  return wells.size;
}

test.each(Object.keys(aircraftProfiles) as AircraftFamily[])('%s: no gear bay can be seen from above', (family) => {
  const model = buildAircraftModel(family);
  model.updateMatrixWorld(true);
  for (const elevationDeg of [90, 45, 20]) expect(visibleWell(model, elevationDeg)).toBeLessThanOrEqual(EDGE_PIXELS);
});
