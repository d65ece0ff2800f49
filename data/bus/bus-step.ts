import type { AirportCode } from '../../app/src/core/capabilities';
import { FRAMES } from '../frames';
import type { DataStep } from '../lib/steps';
import { streetsStep } from '../streets/streets-step';
import { createBusNetworkResponse } from './packaged-network';
import { buildBusShapes, shapesFile } from './shapes';
import { taichungGuide } from './taichung-guide';

/**
 * Writes the airports' bus stops, and the paths of the buses that call there. The paths are found in the street
 * networks, which the step "streets" writes.
 */
export const busStep: DataStep = {
  name: 'buses',
  inputs: [
    'data/airports/taoyuan/roads.ts',
    'data/bus',
    'data/records/buses',
    'app/src/airports/taoyuan/terminals/terminal-frames.ts',
    ...streetsStep.inputs,
  ],
  after: [streetsStep.name],
  run(output) {
    for (const icao of Object.keys(FRAMES) as AirportCode[]) {
      const shapes = buildBusShapes(icao);
      output.writePackageFile(icao, 'bus.json', '/api/bus', createBusNetworkResponse(icao, shapes));
      output.writeHostFile(shapesFile(icao), shapes);
    }
    output.writeStaticFile('airports/RCMQ/transport-guide.json', taichungGuide());
  },
};
