/*
 * Places eight cars 2.7 m apart along x, from 0 to 18.9, all at the same angle, and shows them
 * once from each side of the row.
 */
import { Group } from 'three';
import { addParkedCars } from '../../app/src/scene/blocks/roads/parked-cars';
import type { StageScene } from '../model-picture/page';

/** A row of parked cars. */
export default function carsStage(): StageScene {
  const object = new Group();
  addParkedCars(
    object,
    Array.from({ length: 8 }, (_, i) => ({ x: i * 2.7, y: -0.18, z: 0, angle: 0 })),
  );
  return {
    object,
    views: [
      { name: 'front', position: [2, 3.5, -9], target: [6, 0.6, 0] },
      { name: 'back', position: [14, 2.2, 8], target: [9, 0.7, 0] },
    ],
  };
}
