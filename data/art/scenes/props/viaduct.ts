import { Group, type Object3D } from 'three';
import { createBox, createPaint } from './materials';
import { buildTrain } from './train';

// The straight section of the Airport MRT east of the airport. `FROM` and `TO` are [x, z] of its ends, and `TO` is the
// one nearer to Terminal 1. The rails are at height `RAIL_Y`.
const FROM = [3560, 1595] as const;
const TO = [3130, 616] as const;
const RAIL_Y = 12.4;
const DECK = { width: 10.4, depth: 1.9, wall: 1.15 };
const PIER_GAP_M = 35;
const TRAIN_AT_M = 640; // distance from `FROM` to the front of the train

/** Builds the viaduct of the Airport MRT, with a train that comes from Terminal 1. */
export function buildViaduct(): Object3D {
  const [dx, dz] = [TO[0] - FROM[0], TO[1] - FROM[1]];
  const length = Math.hypot(dx, dz);
  const line = new Group(); // +x runs along the track
  line.position.set(FROM[0], 0, FROM[1]);
  line.rotation.y = -Math.atan2(dz, dx);

  const concrete = createPaint(0xb9b6ae);
  const middle = length / 2;
  line.add(createBox(concrete, [length, DECK.depth, DECK.width], [middle, RAIL_Y - 0.5 - DECK.depth, 0]));
  for (const side of [-1, 1]) {
    const z = (side * DECK.width) / 2;
    line.add(createBox(concrete, [length, DECK.wall, 0.24], [middle, RAIL_Y - 0.5, z]));
    for (const rail of [-0.72, 0.72]) {
      line.add(
        createBox(
          createPaint(0x6b6f74, { metalness: 0.7 }),
          [length, 0.16, 0.07],
          [middle, RAIL_Y - 0.16, side * 2.2 + rail],
        ),
      );
    }
  }
  for (let along = 10; along < length; along += PIER_GAP_M) {
    line.add(createBox(concrete, [2.4, RAIL_Y - 0.5 - DECK.depth, 2.8], [along, 0, 0]));
    line.add(createBox(concrete, [2.6, 1.3, 7.4], [along, RAIL_Y - 1.8 - DECK.depth, 0]));
  }
  const train = buildTrain(5);
  train.rotation.y = Math.PI;
  train.position.set(TRAIN_AT_M, RAIL_Y, 2.2);
  line.add(train);
  return line;
}
