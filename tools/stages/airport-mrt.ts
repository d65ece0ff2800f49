/*
 * Puts each train in its own row, 6 m apart, and adds each of its cars to one shared mesh of
 * simplified forms further back. Both forms get the same shift along x, so that a car and its
 * simplified form can be compared directly. The shared mesh is committed once, after the cars of
 * both trains are in it.
 */
import { Group, Matrix4 } from 'three';
import { createAirportMrtTrain } from '../../app/src/transit/kit/airport-line/train-models';
import { createFarCars } from '../../app/src/transit/kit/trains/far-cars';
import { setTrainCabinLights } from '../../app/src/transit/kit/trains/train-model';
import type { StageScene } from '../model-picture/page';

/**
 * The two types of trains of the Airport MRT, and behind them the simplified forms that are drawn at large distances.
 */
export default function airportMrtStage({ night }: { night: boolean }): StageScene {
  const far = createFarCars();
  const object = new Group().add(far.mesh);
  (['commuter', 'express'] as const).forEach((type, row) => {
    const train = createAirportMrtTrain(type);
    setTrainCabinLights(train, night);
    train.root.position.set(-train.spec.length / 2, 0, -6 * row);
    object.add(train.root);
    train.cars.forEach(({ position }, i) => {
      // The car's own offset plus the shift of its train, 18 m further back. The express train at
      // z -6 has its simplified form at z -24.
      const place = new Matrix4().makeTranslation(position.x - train.spec.length / 2, 0, -18 - 6 * row);
      far.add(place, train, i, night);
    });
  });
  far.commit();
  return {
    object,
    shadowReach: 80,
    views: [
      { name: 'cabs', position: [13, 4, 7], target: [-5, 2, -3] },
      { name: 'side', position: [-14, 3, 22], target: [-16, 2, 0] },
      { name: 'luggage-van', position: [-116, 6, -17], target: [-92, 2, -5] },
      { name: 'far-forms', position: [14, 22, -50], target: [-25, 0, -12] },
    ],
  };
}
