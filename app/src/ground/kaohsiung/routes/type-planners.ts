import { createGroundPlanner, type GroundPlanner } from '../../../aircraft/motion/ground/planner';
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

/** Creates one route planner for each aircraft type, which knows the taxiways for that type and the buildings. */
export function createTypePlanners(
  data: AirportSceneData,
  clear: KaohsiungPoseClearance['clear'],
  { staticPreparation = false } = {},
): (model: string) => GroundPlanner {
  const planners = new Map<string, GroundPlanner>();
  return (model) => {
    let planner = planners.get(model);
    if (!planner) {
      planner = createGroundPlanner({
        data: { ...data, taxiways: kaohsiungTaxiwaysFor(data, model) },
        standLayout: { place: () => null, clear: ({ center, u }) => clear(model, center, Math.atan2(-u[1], u[0])) },
        modelFor: () => model,
        staticPreparation,
      });
      planners.set(model, planner);
    }
    return planner;
  };
}

/** Returns functions that look up a table of aircraft types and stands. */
export function standsOffered(pairs: readonly Pick<StandJoin, 'model' | 'stand'>[]) {
  const availableRefs = (type: string): string[] => [
    ...new Set(pairs.filter(({ model }) => model === type).map(({ stand }) => stand)),
  ];
  return { availableRefs, available: (type: string, standRef: string) => availableRefs(type).includes(standRef) };
}
