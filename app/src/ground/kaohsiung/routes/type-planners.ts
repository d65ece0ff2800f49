import { createGroundPlanner, type GroundPlanner } from '../../../aircraft/motion/ground/planner';
import { yawOfDirection } from '../../../aircraft/motion/ground/route-stations';
import type { StandPlacer } from '../../../aircraft/placement/stand-placement';
import { aircraftFamilyOf } from '../../../aircraft/types/families';
import { isPaved } from '../../../airports/kaohsiung/airfield/paved-taxiways';
import type { AirportSceneData, Taxiway } from '../../../scene/contracts/scene-data';
import type { KaohsiungPoseClearance } from '../layout/pose-clearance';
import type { StandJoin } from './stand-joins';

/** Distance between the poses at which a route is tested for collisions. */
export const CLEARANCE_STEP_M = 0.1;

/** The taxi lane between the piers. Between its nodes `cutAt` − 1 and `cutAt`, only turboprops fit. */
const PIER_LANE = { id: 'TWY-OSM-102244714', cutAt: 10 };

export function kaohsiungTaxiwaysFor({ taxiways }: Pick<AirportSceneData, 'taxiways'>, model: string): Taxiway[] {
  const paved = taxiways.filter(isPaved);
  const mayUseWholePierLane = aircraftFamilyOf(model) === 'ATR72';
  if (mayUseWholePierLane) return paved;
  return paved.flatMap((taxiway) => {
    if (taxiway.id !== PIER_LANE.id) return [taxiway];
    const pieces = [taxiway.points.slice(0, PIER_LANE.cutAt), taxiway.points.slice(PIER_LANE.cutAt)];
    return pieces.filter(({ length }) => length >= 2).map((points) => ({ ...taxiway, points }));
  });
}

/**
 * Returns a function that returns the route planner of an aircraft type. A planner uses only the taxiways on which its
 * type fits. With `staticPreparation`, planners store their results for later searches.
 */
export function createPlannersByAircraftType(
  data: AirportSceneData,
  clear: KaohsiungPoseClearance['clear'],
  { staticPreparation = false } = {},
): (model: string) => GroundPlanner {
  function createPlanner(model: string): GroundPlanner {
    // A route planner only tests whether the aircraft fits at a pose. It never asks for a parking position.
    const poseTest: StandPlacer = {
      clear: ({ center, u }) => clear(model, center, yawOfDirection(u)),
      place: () => null,
    };
    return createGroundPlanner({
      data: { ...data, taxiways: kaohsiungTaxiwaysFor(data, model) },
      standLayout: poseTest,
      modelFor: () => model,
      staticPreparation,
    });
  }

  const planners = new Map<string, GroundPlanner>();
  return (model) => {
    let planner = planners.get(model);
    if (!planner) {
      planner = createPlanner(model);
      planners.set(model, planner);
    }
    return planner;
  };
}

/** Returns functions that tell which stands a table lists for an aircraft type. */
export function createStandLookup(pairs: readonly Pick<StandJoin, 'model' | 'stand'>[]) {
  function availableRefs(type: string): string[] {
    const refs = pairs.filter(({ model }) => model === type).map(({ stand }) => stand);
    return [...new Set(refs)];
  }
  return { availableRefs, available: (type: string, standRef: string) => availableRefs(type).includes(standRef) };
}
