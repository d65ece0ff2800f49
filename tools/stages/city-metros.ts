/*
 * Calls each builder in turn, sets the lights of the train for day or night and gives it a track
 * of its own. The builders return the same kind of object, so one loop handles them all.
 */
import { Group } from 'three';
import { buildKaohsiungLightRailModel } from '../../app/src/transit/kaohsiung-metro/light-rail-model';
import { buildKaohsiungMetroTrainModel } from '../../app/src/transit/kaohsiung-metro/metro-train-model';
import { buildHighCapacityTrain } from '../../app/src/transit/taipei-metro/high-capacity-model';
import { buildWenhuTrain } from '../../app/src/transit/taipei-metro/wenhu-model';
import type { StageScene } from '../model-picture/page';

/**
 * The order sets the track. Kaohsiung's trains are at z 0 and -7 and Taipei's at -14 and -21, and
 * the views below aim at these places.
 */
const TRAINS = [buildKaohsiungMetroTrainModel, buildKaohsiungLightRailModel, buildWenhuTrain, buildHighCapacityTrain];
const TRACK_SPACING_M = 7;

/** The metro trains of Kaohsiung and Taipei side by side, with their fronts in a row. */
export default function cityMetrosStage({ night }: { night: boolean }): StageScene {
  const object = new Group();
  TRAINS.forEach((build, row) => {
    const train = build();
    train.night(night);
    // Half the length is taken off, so that trains of different lengths have their fronts at the
    // same x.
    train.root.position.set(-train.spec.length / 2, 0, -TRACK_SPACING_M * row);
    object.add(train.root);
  });
  return {
    object,
    shadowReach: 80,
    views: [
      { name: 'kaohsiung', position: [13, 4, 6], target: [-4, 2, -4] },
      { name: 'taipei', position: [13, 4, -27], target: [-4, 2, -17] },
      { name: 'sides', position: [-14, 16, 26], target: [-16, 2, -8] },
      { name: 'rears', position: [-80, 9, 12], target: [-52, 2, -7] },
    ],
  };
}
