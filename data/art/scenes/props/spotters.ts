/*
 * Sets up a straight fence along z, made of posts, rails and thin wires, with a few people just
 * behind it who look through it towards +x.
 */
import { Group, type Object3D } from 'three';
import { createBox, createPaint } from './materials';
import { buildPeople } from './people';

const POST_GAP_M = 3;
const POSTS = 16;

/** People with cameras at the airport's fence. +x points across the fence to the runway. */
export function buildSpotters(): Object3D {
  const scene = new Group();
  const steel = createPaint(0x4d555b, { metalness: 0.4 });
  // POSTS counts to each side of the middle one: 33 posts from z = −48 to 48, which matches the
  // fence length of 96.
  for (let i = -POSTS; i <= POSTS; i++) scene.add(createBox(steel, [0.08, 2.3, 0.08], [0, 0, i * POST_GAP_M]));
  const fenceLength = 2 * POSTS * POST_GAP_M;
  for (const y of [0.12, 1.1, 2.2]) scene.add(createBox(steel, [0.04, 0.045, fenceLength], [0, y, 0]));
  // Eleven wires, from 0.3 up to 2.1, below the top rail.
  for (let y = 0.3; y < 2.2; y += 0.18) scene.add(createBox(steel, [0.012, 0.012, fenceLength], [0, y, 0]));
  scene.add(
    buildPeople([
      { at: [-1.5, -2.4], facingDeg: 6, bag: 'camera', heightM: 1.74 },
      { at: [-1.7, -1], facingDeg: -14, heightM: 1.62 },
      { at: [-1.4, 2.3], facingDeg: 12, bag: 'camera', heightM: 1.8 },
      { at: [-1.6, 3.4], facingDeg: -4, heightM: 1.22 },
      { at: [-1.3, 7.4], facingDeg: 5, bag: 'camera', heightM: 1.7 },
    ]),
  );
  return scene;
}
