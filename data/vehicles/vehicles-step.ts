import type { DataStep } from '../lib/steps';
import { captureVehicles } from './capture';

/**
 * The package of vehicle shapes that all airports share. The app builds the same shapes by itself, and the package is
 * many times as large as an airport's, so that a deployment has it only on request.
 */
export const vehiclesStep: DataStep = {
  name: 'vehicles',
  optional: true,
  inputs: [
    'data/vehicles',
    'app/src/aircraft',
    'app/src/airports/taoyuan',
    'app/src/runtime/vehicle-bundle.ts',
    'app/src/runtime/vehicle-geometry.ts',
    'app/src/scene/blocks',
    'app/src/scene/render-profile.ts',
  ],
  run(output) {
    const { index, blob } = captureVehicles();
    const { engineRevision, models } = index;
    output.packageFile('VEHICLES', 'index.json', '/assets/vehicles/index', index, { engineRevision });
    output.packageFile('VEHICLES', 'geometry.bin', '/assets/vehicles/geometry', blob);
    output.note(`${Object.keys(models).length} models, ${(blob.length / 1e6).toFixed(0)} MB`);
  },
};
