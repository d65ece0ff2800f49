import { Mesh, MeshStandardMaterial, PlaneGeometry } from 'three';
import {
  applyTransparentGlazing,
  collectNightMaterials,
  switchNightGlow,
} from '../../app/src/airports/taoyuan/night-glow';
import { buildT2TerminalInSlices } from '../../app/src/airports/taoyuan/terminals/t2/terminal';
import { withoutPauses } from '../../app/src/scene/blocks/geometry/sliced-build';
import type { StageScene, StageView } from '../model-picture/page';
import { chooseViews } from '../model-picture/stage-views';

const buildT2Terminal = withoutPauses(buildT2TerminalInSlices);

// Taoyuan's Terminal 2 alone. In its coordinates, x leads from car park P4 to car park P3, and z along the building.
// Settings of `npm run model`:
// - `--set view=p4,p3`: only some of the views below
// - `--set at=x,y,z,targetX,targetY,targetZ`: position and target of the camera
// - `--night`

const VIEWS: Record<string, Omit<StageView, 'name'>> = {
  p3: { position: [270, 110, 260], target: [0, 10, 0] },
  p4: { position: [-300, 100, 240], target: [0, 10, 0] },
  above: { position: [1, 480, 0], target: [0, 0, 0] },
  'p4-face': { position: [-112, 14, 30], target: [-70, 10, -10] },
  'p4-deck': { position: [-86, 11.5, 70], target: [-76, 11, 0] },
  'p3-coaches': { position: [112, 8, 60], target: [80, 6, 10] },
  'p3-lane': { position: [90, 2.5, -110], target: [86, 3.5, 0] },
  'wing-lifts': { position: [-110, 25, 150], target: [-54, 17, 140] },
  'wing-end': { position: [60, 50, 260], target: [0, 12, 150] },
  'wing-annex': { position: [130, 25, -190], target: [60, 10, -140] },
  skirt: { position: [-140, 20, 90], target: [-90, 12, 60] },
  frontage: { position: [-190, 35, 120], target: [-120, 6, 50] },
};

export default function t2Stage({ night, query }: { night: boolean; query: URLSearchParams }): StageScene {
  const startedAt = performance.now();
  const { root } = buildT2Terminal();
  console.log(`buildT2Terminal: ${Math.round(performance.now() - startedAt)} ms`);
  const materials = collectNightMaterials(root);
  applyTransparentGlazing(materials);
  switchNightGlow(materials, night);
  const ground = new Mesh(
    new PlaneGeometry(700, 700).rotateX(-Math.PI / 2),
    new MeshStandardMaterial({ color: 0x8b9088 }),
  );
  root.traverse((object) => {
    object.receiveShadow = false; // as in the airport's scene, where only the ground receives shadows
  });
  ground.receiveShadow = true;
  root.add(ground);
  const views = chooseViews(query, VIEWS);
  return { object: root, views, shadowReach: 300 };
}
