import { Group } from 'three';
import { useBundledGeometry } from '../../../runtime/packages/vehicle-geometry';
import type { SlicedBuild } from '../../../scene/blocks/geometry/sliced-build';
import { carCentresInModel } from '../trains/car-poses';
import { type TrainModel, useOwnGlassMaterials } from '../trains/train-model';
import { buildAirportMrtCar } from './cars';
import type { AirportMrtType } from './report';
import { type AirportMrtSpec, airportMrtTrainSpecs, STEEL } from './train-specs';

export function createAirportMrtTrain(type: AirportMrtType): TrainModel<AirportMrtSpec> {
  if (!Object.hasOwn(airportMrtTrainSpecs, type)) throw new Error('Unknown train model');
  const spec = airportMrtTrainSpecs[type];
  const root = new Group();
  root.name = `${spec.name} · ${spec.cars.length} 節`;
  root.userData = { trainType: type, length: spec.length };
  const cars = carCentresInModel(spec).map((x, index) => {
    const car = buildAirportMrtCar(type, index).clone();
    car.position.x = x;
    return car;
  });
  useBundledGeometry(root.add(...cars), `metro:${type}`);
  const look = { width: 2.9, height: 3.65, body: STEEL, stripe: spec.stripe };
  const disposeGlass = useOwnGlassMaterials(root);
  return { root, cars, spec, look, dispose: disposeGlass };
}

/** Builds all cars in time slices before the first report arrives. Otherwise they would be built in one long task. */
export function* prepareAirportMrtCarsInSlices(): SlicedBuild<void> {
  for (const type of ['commuter', 'express'] as const) {
    for (const index of airportMrtTrainSpecs[type].cars.keys()) yield buildAirportMrtCar(type, index);
  }
}
