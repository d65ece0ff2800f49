/*
 * Builds both arms of a link bridge from constants in Terminal 3's coordinates. The feature
 * supplies only its id and name, and an id that ends in N selects the northern pair. The arms
 * start at x = -47 and x = 47 and end at x = 0, and their boxes are merged before the meshes are
 * tagged.
 */
import { DoubleSide, Group, type Object3D } from 'three';
import { createMergedShapes } from '../../../scene/blocks/geometry/merged-shapes';
import type { SceneFeature } from '../../../scene/contracts/scene-data';
import { paletteMaterial, tagForNight } from '../palette';
import { placeInTerminalFrame } from './terminal-frames';

// Metres, in Terminal 3's coordinates.
const LINK = { startX: 47, startZ: 126, endZ: { north: -191, south: 185 }, y: 17 };
const BODY = { height: 7, width: 10 };
/**
 * The roof's underside is at 17 + 3.7 - 0.225 = 20.475 m, slightly below the body's top at 20.5 m,
 * so no gap shows.
 */
const ROOF = { height: 0.45, width: 10.6, longer: 0.2, above: 3.7 };
/**
 * The panes' inner faces are 5.02 m from the axis, 2 cm outside the body, so the surfaces don't
 * coincide.
 */
const WINDOWS = { height: 2, depth: 0.08, shorter: 3, above: 0.4, aside: 5.06 };

/** Builds two bridges that start at different points of Terminal 3 and meet at its concourse. */
export function buildT3LinkBridge(group: Object3D, feature: SceneFeature): void {
  const bridge = placeInTerminalFrame(new Group(), 'T3');
  bridge.name = `${feature.name ?? feature.id} · V 字雙臂連橋`;
  group.add(bridge);
  const body = paletteMaterial(0xb5412d, { roughness: 0.7 });
  const windows = tagForNight(paletteMaterial(0x526e82, { roughness: 0.3, side: DoubleSide }), {
    nightGlow: 0.3,
    glazingNightGlow: 0.4,
  });

  const shapes = createMergedShapes(bridge);
  const isNorth = feature.id.endsWith('N');
  const startZ = isNorth ? -LINK.startZ : LINK.startZ;
  const endZ = isNorth ? LINK.endZ.north : LINK.endZ.south;
  for (const startX of [-LINK.startX, LINK.startX]) {
    const length = Math.hypot(startX, endZ - startZ);
    // The angle is negated because a positive turn about y moves the x axis towards negative z.
    const yaw = -Math.atan2(endZ - startZ, -startX);
    const [x, z] = [startX / 2, (startZ + endZ) / 2];
    shapes.box(length, BODY.height, BODY.width, x, LINK.y, z, body, yaw);
    shapes.box(length + ROOF.longer, ROOF.height, ROOF.width, x, LINK.y + ROOF.above, z, body, yaw);
    for (const aside of [-WINDOWS.aside, WINDOWS.aside]) {
      const [windowX, windowZ] = [x + aside * Math.sin(yaw), z + aside * Math.cos(yaw)];
      const windowY = LINK.y + WINDOWS.above;
      shapes.box(length - WINDOWS.shorter, WINDOWS.height, WINDOWS.depth, windowX, windowY, windowZ, windows, yaw);
    }
  }
  for (const mesh of shapes.finish()) {
    mesh.userData.featureId = feature.id;
    if (mesh.material === windows) mesh.castShadow = false;
  }
}
