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

/** The taxi lane between the piers. Between two of its nodes, there is only room for small turboprops. */
const PIER_LANE = { id: 'TWY-OSM-102244714', narrowSection: { fromNode: 9, toNode: 10 } };

export function kaohsiungTaxiwaysFor({ taxiways }: Pick<AirportSceneData, 'taxiways'>, model: string): Taxiway[] {
  const paved = taxiways.filter(isPaved);
  const fitsThroughNarrowSection = aircraftFamilyOf(model) === 'ATR72';
  if (fitsThroughNarrowSection) return paved;
  return paved.flatMap((taxiway) => (taxiway.id === PIER_LANE.id ? withoutNarrowSection(taxiway) : [taxiway]));
}

/** Returns the two pieces of the pier lane that remain without its narrow section. */
function withoutNarrowSection(pierLane: Taxiway): Taxiway[] {
  const { fromNode, toNode } = PIER_LANE.narrowSection;
  const pointsBefore = pierLane.points.slice(0, fromNode + 1);
  const pointsAfter = pierLane.points.slice(toNode);
  return [pointsBefore, pointsAfter].filter(({ length }) => length >= 2).map((points) => ({ ...pierLane, points }));
}

/**
 * Returns a function that returns the route planner of an aircraft type. A planner uses only the taxiways on which its
 * type fits. With `staticPreparation`, it keeps the results of its collision tests on the taxiways for later searches.
 */
export function createPlannersByAircraftType(
  data: AirportSceneData,
  isPoseClear: KaohsiungPoseClearance['clear'],
  { staticPreparation = false } = {},
): (model: string) => GroundPlanner {
  function createPlanner(model: string): GroundPlanner {
    const standLayout: StandPlacer = {
      clear: ({ center, u: direction }) => isPoseClear(model, center, yawOfDirection(direction)),
      place: () => null, // a route planner never asks for a parking position
    };
    return createGroundPlanner({
      data: { ...data, taxiways: kaohsiungTaxiwaysFor(data, model) },
      standLayout,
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
