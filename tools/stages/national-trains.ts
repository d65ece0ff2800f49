import { Group } from 'three';
import { createTrackPath } from '../../app/src/transit/kit/track-path';
import { createNationalTrainModel } from '../../app/src/transit/national-rail/trains/train-model';
import type { StageScene } from '../model-picture/page';

/**
 * The three types of national trains side by side, with their fronts at x = 0. The middle one runs in the other
 * direction.
 */
export default function nationalTrainsStage(): StageScene {
  const object = new Group();
  for (const [index, type] of (['700T', 'EMU900', 'EMU3000'] as const).entries()) {
    const z = index * 9;
    const train = createNationalTrainModel(type);
    const path = createTrackPath({
      points: [
        [0, 0, z],
        [400, 0, z],
      ],
    });
    train.place(path, train.length / 2, index === 1 ? -1 : 1);
    object.add(train.root);
  }
  return {
    object,
    views: [
      { name: 'fronts', position: [-20, 7, -4], target: [6, 1.5, 9] },
      { name: '700T', position: [-5, 4, -11], target: [9, 2, 0] },
      { name: 'EMU900', position: [-7, 3.5, 4], target: [4, 2, 9] },
      { name: 'EMU3000', position: [-5, 4, 28], target: [7, 2, 18] },
    ],
  };
}
