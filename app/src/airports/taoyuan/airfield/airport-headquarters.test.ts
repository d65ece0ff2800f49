/*
 * Checks that the headquarters fills the rectangle around its outline, by building it on a
 * triangle and measuring the result.
 */
import { Box3, Group, MeshStandardMaterial, Vector3 } from 'three';
import { expect, test } from 'vitest';
import { createBuildOperations } from '../build-operations';
import { placeInTerminalFrame, terminalToScene } from '../terminals/terminal-frames';
import { buildAirportHeadquarters } from './airport-headquarters';

test("fills the bounds of the headquarters' outline, whatever its shape", () => {
  const triangle = [terminalToScene('T3', 250, 40), terminalToScene('T3', 310, 40), terminalToScene('T3', 280, 70)];
  const { batchBox, finishBatches } = createBuildOperations(new MeshStandardMaterial());
  const group = new Group();
  const feature = { id: 'MFB', kind: 'building', center: [0, 0] as [number, number], height: 35, points: triangle };
  buildAirportHeadquarters(group, feature, batchBox);
  // One batch for each of the building's six materials.
  expect(finishBatches()).toHaveLength(6);

  const frame = placeInTerminalFrame(new Group(), 'T3');
  frame.updateMatrixWorld();
  group.applyMatrix4(frame.matrixWorld.invert()); // back to the coordinates in which the block is parallel to the axes
  // The precise mode measures vertices, as turned bounding boxes could come out too large.
  const bounds = new Box3().setFromObject(group, true);
  expect(bounds.getCenter(new Vector3()).x).toBeCloseTo(280);
  expect(bounds.getCenter(new Vector3()).z).toBeCloseTo(55);
  // The bands on the short ends reach furthest: centred 0.09 beyond the outline and 0.44 wide,
  // they stick out by 0.31.
  expect(bounds.getSize(new Vector3()).x).toBeCloseTo(60 + 2 * 0.31, 1);
  expect(bounds.max.y).toBeCloseTo(35, 1);
});
