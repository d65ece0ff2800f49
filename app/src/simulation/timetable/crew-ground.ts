import { taichungChartTaxiways } from '../../airports/taichung/airfield/chart-taxiways';
import type { TaichungSurroundingsData } from '../../airports/taichung/surroundings/data';
import { distance, type PlanPoint, type Polyline } from '../../core/plan';
import { boxCorners, createOrientedBox, serviceFootprint, setOrientedBox } from '../../ground/routing/boxes';
import { createPavementMapInSlices } from '../../ground/routing/pavement-map';
import { serviceStructuresFor } from '../../ground/routing/static-collision';
import { yawTowards } from '../../ground/vehicles/motion';
import type { SlicedBuild } from '../../scene/blocks/geometry/sliced-build';
import type { AirportSceneData } from '../../scene/contracts/scene-data';
import { apronJoinPolygons } from './apron-join';

export type CrewKind = keyof typeof HEIGHT_M;

export type CrewGroundOptions = {
  aprons: AirportSceneData['aprons'];
  data: AirportSceneData;
  context: Pick<TaichungSurroundingsData, 'aprons' | 'taxiways'>;
};

/**
 * Whether a person or vehicle of the crew can stand at a point. With `needsOpenSky`, points under a roof are excluded,
 * too. Set it for the point at which a crew member first appears.
 */
export type StandTest = (
  point: PlanPoint,
  yaw: number,
  kind: CrewKind,
  margin?: number,
  needsOpenSky?: boolean,
) => boolean;

/** Heights of the crew's vehicles and people. They can stand only under structures that are higher. */
const HEIGHT_M = { tug: 1.5, fuel: 3.7, baggage: 2.5, marshal: 2.1 };
export const MARGIN_M = 0.2;
const DEFAULT_TAXIWAY_M = 18;

const stripsOf = ({ points, width = DEFAULT_TAXIWAY_M }: { points: Polyline; width?: number }) =>
  points.slice(1).map((to, index) => {
    const from = points[index];
    const half = distance(from, to) / 2;
    return {
      points: boxCorners(setOrientedBox(createOrientedBox(), from, yawTowards(from, to), half, width / 2, half)),
    };
  });

/** Builds the test that keeps the simulated crew on pavement and clear of structures. */
export function* createStandTestInSlices({ aprons, data, context }: CrewGroundOptions): SlicedBuild<StandTest> {
  const taxiways = [...data.taxiways, ...context.taxiways, ...taichungChartTaxiways.paths];
  const pavedAreas = [
    ...aprons,
    ...context.aprons.map(([points, ...holes]) => ({ points, holes })),
    ...apronJoinPolygons.polygons.map(([points]) => ({ points })),
    ...taxiways.flatMap(stripsOf),
  ];
  // If the airport has exact data of its structures, those are tested below. Otherwise the outlines of the buildings on
  // the map serve as obstacles.
  const hasExactStructures = serviceStructuresFor(data) !== null;
  const obstacles = hasExactStructures ? [] : data.features;
  const pavement = yield* createPavementMapInSlices({ ...data, features: obstacles, aprons: pavedAreas });
  const footprint = createOrientedBox();

  // Results are not cached: both tests allocate nothing, and are faster than building a cache key.
  return function crewCanStand(point, yaw, kind, margin = 0, needsOpenSky = false) {
    const facing = kind === 'marshal' ? 0 : yaw;
    if (!pavement.pose(point, facing, kind, margin)) return false;
    const structures = serviceStructuresFor(data);
    if (!structures) return true;
    serviceFootprint(point, facing, kind, margin, footprint);
    if (!structures.clear(footprint, HEIGHT_M[kind])) return false;
    if (!needsOpenSky) return true;
    const ignoresWalls = true;
    return structures.clear(footprint, Infinity, ignoresWalls);
  };
}
