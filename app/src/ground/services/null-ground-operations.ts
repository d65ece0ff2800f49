import type { GroundPlanner } from '../../aircraft/motion/ground/planner';
import type { BoardingStands } from '../../traffic/stands/boarding-stands';
import type { GroundServices } from './ground-services';

/** Stand-in that does nothing, for airports without ground operations. */
type NullGroundOperations = {
  services: Pick<GroundServices, 'update'>;
  arrivals: Pick<GroundPlanner, 'retain' | 'retainCandidate' | 'prepare' | 'sample'>;
  parking: BoardingStands;
};

export function createNullGroundOperations(): NullGroundOperations {
  return {
    services: { update() {} },
    arrivals: { retain: () => false, retainCandidate: () => false, prepare() {}, sample: (_aircraft, pose) => pose },
    parking: {
      parked: new Map(),
      states: new Map(),
      *syncInSlices() {},
      update() {},
      updateLabels() {},
      find: () => undefined,
    },
  };
}
