/*
 * Tests the parking podium through the boxes that its builder requests. The helper passes in real
 * build operations but records the size and position of each box and column, and the tests then
 * filter these records by height and x. Outlines and roads are given in scene coordinates, while
 * the recorded positions are compared in Terminal 3's.
 */
import { Group } from 'three';
import { expect, test } from 'vitest';
import type { PlanPoint } from '../../../core/plan';
import type { AirportSceneData } from '../../../scene/contracts/scene-data';
import { createBuildOperations } from '../build-operations';
import { createTaoyuanMaterials } from '../palette';
import { buildParkingPodium, type ParkingPodium } from './podiums';
import { terminalToScene } from './terminal-frames';

const inScene = (x: number, z: number): PlanPoint => terminalToScene('T3', x, z);
/**
 * A rectangle of 180 by 190 m whose middle is at x = 320.
 */
const OUTLINE = [inScene(230, -100), inScene(410, -100), inScene(410, 90), inScene(230, 90)];

type Box = { x: number; y: number; z: number; width: number; height: number; depth: number };

function build(podium?: Partial<ParkingPodium>, roads: object[] = []) {
  const { finishBatches, ...operations } = createBuildOperations(createTaoyuanMaterials().yellow);
  const boxes: Box[] = [];
  const columns: Box[] = [];
  const lists = { planned: [], selectables: [], features: new Map() };
  // Without an argument the podium stays undefined, while an empty object gives one with the
  // default outline and height.
  const data = { roads, parkingPodium: podium && { points: OUTLINE, height: 8.4, ...podium } };
  const group = buildParkingPodium({
    ...operations,
    ...lists,
    data: data as unknown as AirportSceneData,
    groups: { buildings: new Group() } as never,
    // These two must come after the spread operations to replace them. Boxes are recorded and
    // still built, columns are only recorded.
    box(parent, width, height, depth, material, x, y, z) {
      boxes.push({ x, y, z, width, height, depth });
      return operations.box(parent, width, height, depth, material, x, y, z);
    },
    batchBox: (_, width, height, depth, __, x, y, z) => columns.push({ x, y, z, width, height, depth }),
  });
  return { group, boxes, columns, lists };
}

test('builds the podium only from planning data, and makes it selectable', () => {
  expect(build().lists.planned).toEqual([]);
  const { group, lists } = build({});
  expect([lists.planned, lists.selectables]).toEqual([[group], [group]]);
  expect(lists.features.size).toBe(0);
  expect(group!.userData).toEqual({ featureId: 'MFB', circulation: null });
});

test('without a road on the roof, keeps the middle open and the parapets complete', () => {
  const { boxes, columns } = build({});
  expect(columns.filter(({ x }) => Math.abs(x - 320) < 7)).toEqual([]);
  // The parapets are recognised by the height of their centre, 0.45 m above the roof at 8.4 m.
  const parapets = boxes.filter(({ y }) => y === 8.85);
  expect(parapets.map(({ width, depth }) => Math.round(Math.max(width, depth)))).toEqual([190, 190, 180, 180]);
});

test('keeps columns and walls clear of the roads through the podium and on its roof', () => {
  const corridor = { a: inScene(280, -120), b: inScene(280, 120), low: 0, high: 5, radius: 5 };
  const roofRoad = { circulation: 'roof', points: [inScene(380, -120), inScene(380, 120)], height: 8.4, width: 8 };
  const { boxes, columns } = build({ circulation: { id: 'roof' }, clearanceCorridors: [corridor] }, [roofRoad]);
  // Makes sure that there are columns at all, since the next check would also pass with an empty
  // list.
  expect(columns.length).toBeGreaterThan(150);
  expect(columns.filter(({ x }) => Math.abs(x - 280) < 5)).toEqual([]);
  // Finds boxes that run along x and extend more than 1.5 m past the given position on both sides.
  // A wall from x = 250 to 300 crosses 280, but one that ends at 281 doesn't.
  const crossing = (at: number, y: number) =>
    boxes.filter((box) => box.y === y && box.width > 1 && Math.abs(box.x - at) < box.width / 2 - 1.5);
  expect([crossing(280, 2), crossing(280, 6.2)]).toEqual([[], []]);
  expect(crossing(380, 8.85)).toEqual([]);
  // Away from the roof road both parapets remain, so the road only interrupts them.
  expect(crossing(330, 8.85)).toHaveLength(2);
});
