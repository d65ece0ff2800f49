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
 * Creates route planners, one for each aircraft type. A planner uses only the taxiways on which its type fits. With
 * `keepsResults`, planners store their results for later searches.
 */
export function createTypePlanners(
  data: AirportSceneData,
  clear: KaohsiungPoseClearance['clear'],
  { keepsResults = false } = {},
): (model: string) => GroundPlanner {
  const planners = new Map<string, GroundPlanner>();

  function createPlanner(model: string): GroundPlanner {
    // A route planner only tests poses. It never looks for a parking position at a stand.
    const layoutWithoutStands: StandPlacer = {
      place: () => null,
      clear: ({ center, u }) => clear(model, center, yawOfDirection(u)),
    };
    const planner = createGroundPlanner({
      data: { ...data, taxiways: kaohsiungTaxiwaysFor(data, model) },
      standLayout: layoutWithoutStands,
      modelFor: () => model,
      staticPreparation: keepsResults,
    });
    planners.set(model, planner);
    return planner;
  }

  return (model) => planners.get(model) ?? createPlanner(model);
}

/** Returns functions that look up a table of aircraft types and stands. */
export function createStandLookup(pairs: readonly Pick<StandJoin, 'model' | 'stand'>[]) {
  const availableRefs = (type: string): string[] => [
    ...new Set(pairs.filter(({ model }) => model === type).map(({ stand }) => stand)),
  ];
  return { availableRefs, available: (type: string, standRef: string) => availableRefs(type).includes(standRef) };
}
