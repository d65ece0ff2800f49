/*
 * Draws a grid of aircraft noses for comparing their shapes. Each family's fuselage is built in
 * full, cut down to its front and shown in three turned copies, one below the other. The camera is
 * then fitted to the grid, with a field of view that depends on the size of the browser window.
 */
import { type BufferGeometry, Group, Mesh, MeshStandardMaterial } from 'three';
import { buildFuselage } from '../../app/src/aircraft/airframe/fuselage-loft';
import type { AircraftFamily } from '../../app/src/aircraft/types/families';
import { noseSections } from '../../app/src/aircraft/types/nose-shapes';
import { aircraftProfiles } from '../../app/src/aircraft/types/profiles';
import type { StageScene } from '../model-picture/page';

// The front of each fuselage from the side, at an angle and from the front. Settings of `npm run model`:
// - `--set only=A320,737`: only these families
const NOSE_LENGTH_M = 9;
const CELL_M = { width: 12, height: 9.5 };
const COLUMNS = 7;
const FAR_M = 400; // far away, so that there is almost no perspective
const SKIN = new MeshStandardMaterial({ color: 0xeff2f5, roughness: 0.46, metalness: 0.12, side: 2 });
const GLASS = new MeshStandardMaterial({ color: 0x243f55, roughness: 0.64, side: 2 });

export default function noseStage({ query }: { query: URLSearchParams }): StageScene {
  const object = new Group();
  const shownFamilies = query.get('only')?.split(',');
  const families = (Object.keys(noseSections) as AircraftFamily[]).filter(
    (family) => shownFamilies?.includes(family) ?? true,
  );
  const columns = Math.min(families.length, COLUMNS);
  families.forEach((family, i) => {
    const profile = aircraftProfiles[family];
    // `stations` is taken out because the loop below treats every remaining entry as a geometry.
    const { stations: _, ...skins } = buildFuselage(profile, family);
    const nose = new Group();
    // Moves the middle of the kept front to the origin, so that each copy turns about its own
    // centre. A fuselage 40 m long keeps x from 11 to 20, and the shift of -15.5 brings that to
    // -4.5 to 4.5.
    nose.position.x = NOSE_LENGTH_M / 2 - profile.length / 2;
    for (const [kind, skin] of Object.entries(skins)) {
      removeTrianglesBehind(skin, profile.length / 2 - NOSE_LENGTH_M);
      nose.add(new Mesh(skin, /glass/i.test(kind) ? GLASS : SKIN));
    }
    for (const [row, rotation] of [0, -Math.PI / 4, -Math.PI / 2].entries()) {
      const cell = new Group().add(nose.clone());
      cell.rotation.y = rotation;
      // Each family takes three rows. With seven columns, the family at index 8 goes to x = 12 and
      // its first row to y = -28.5.
      cell.position.set((i % columns) * CELL_M.width, -(Math.floor(i / columns) * 3 + row) * CELL_M.height, 0);
      object.add(cell);
    }
  });
  const rows = Math.ceil(families.length / columns) * 3;
  const x = ((columns - 1) * CELL_M.width) / 2;
  const y = -((rows - 1) * CELL_M.height) / 2;
  // The view must hold the grid in both directions, so the width is converted to a height by the
  // window's shape. Seven columns and three rows are 84 m by 28.5 m; in a window of 1600 by 800
  // the width needs 42 m of height, and that wins.
  const height = Math.max(rows * CELL_M.height, (columns * CELL_M.width * innerHeight) / innerWidth);
  const fov = (2 * Math.atan(height / 2 / FAR_M) * 180) / Math.PI;
  return { object, views: [{ name: 'all', position: [x, y, FAR_M], target: [x, y, 0], fov }] };
}

/**
 * Changes the geometry in place by giving it a shorter index; the vertices stay. A triangle is
 * kept only if all three corners lie at or in front of `minX`, so the cut follows the mesh's own
 * edges.
 */
function removeTrianglesBehind(skin: BufferGeometry, minX: number): void {
  const position = skin.getAttribute('position');
  const corners = skin.getIndex()?.array ?? Array.from({ length: position.count }, (_, i) => i);
  const keptCorners: number[] = [];
  for (let i = 0; i < corners.length; i += 3) {
    const triangle = [corners[i], corners[i + 1], corners[i + 2]];
    if (triangle.every((corner) => position.getX(corner) >= minX)) keptCorners.push(...triangle);
  }
  skin.setIndex(keptCorners);
}
