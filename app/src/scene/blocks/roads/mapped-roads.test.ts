/*
 * Builds one straight road over wavy ground and moves a camera above its middle to see which mesh
 * distance culling shows. The test's own `pave` adds the near mesh to the group, and the builder
 * adds the simplified one beside it.
 */
import { type BufferGeometry, Group, Mesh, PerspectiveCamera, Vector3 } from 'three';
import { expect, test } from 'vitest';
import type { RenderProfile } from '../../contracts/render-profile';
import { createDistanceCulling } from '../../render/distance-culling';
import { mergeAndDispose } from '../geometry/join-geometries';
import { finishNow } from '../geometry/sliced-build';
import { buildMappedRoadsInSlices, type MappedRoadSettings } from './mapped-roads';

/**
 * With tiles of 1000 m, the 900 m road falls into a single tile, so there is just one mesh for
 * each distance.
 */
const LOOK: MappedRoadSettings = {
  tileM: 1000,
  maxSegmentM: 20,
  ramp: { bridgeHeight: 6, pavementHeight: 0.1 },
  dashes: { minRoadWidthM: 10, minSegmentM: 6, startM: 0 },
  hasSolidBridges: false,
  piers: { name: 'Piers', color: 0, widthM: 1, firstM: 20, everyM: 40 },
};

test('draws a simplified strip from a distance, which never sinks into the ground', () => {
  const group = new Group();
  const heightAt = (x: number) => 0.2 * Math.sin(x / 15);
  const roads = [{ id: 1, points: [[0, 0], [900, 0]], width: 6 }] as never; // biome-ignore format: a row
  const pave = (parts: BufferGeometry[]) => {
    const mesh = new Mesh(mergeAndDispose(parts));
    group.add(mesh);
    return mesh;
  };
  finishNow(
    buildMappedRoadsInSlices(group, { roads, railings: [], heightAt, drivingGroup: group, settings: LOOK, pave }),
  );

  const camera = new PerspectiveCamera();
  const profile = () => ({ detailScale: 1 }) as RenderProfile;
  const culling = createDistanceCulling({ root: group, camera, focus: new Vector3(), profile });
  const shownFrom = (metres: number): Mesh => {
    camera.position.set(450, metres, 0);
    culling.update(metres * 1000);
    const [shown, ...others] = group.children.filter(({ visible }) => visible) as Mesh[];
    expect(others).toEqual([]);
    return shown;
  };
  // The two distances lie on either side of the 6000 m at which the meshes change over.
  const [near, far] = [shownFrom(500), shownFrom(9000)];
  expect(far.geometry.index!.count).toBeLessThan(near.geometry.index!.count / 4);
  const places = far.geometry.getAttribute('position');
  // The ground varies only with x, so this holds for both edges of the strip.
  for (let i = 0; i < places.count; i++) expect(places.getY(i)).toBeGreaterThan(heightAt(places.getX(i)));
});
