import { distance, type PlanPoint, type Polyline, resample } from '../../../app/src/core/plan';
import { roundPoint } from '../../lib/plan';

// Taxiway N2 is mapped within 16 m of three floodlight masts. Here it runs about 25 m farther south, where the widest
// wings clear them, and joins CC by curves of its own.

const MAPPED_N2_EAST_END: PlanPoint = [-122, 251];
const N2_Z = 278.6;

/** Whether a mapped line is taxiway N2, or joins its eastern end. */
export const reachesEastEndOfMappedN2 = ({ points }: { points: Polyline }): boolean =>
  points.some((point) => distance(point, MAPPED_N2_EAST_END) < 2);

// biome-ignore format: lines
const TAXIWAYS: { ref: string; points: Polyline }[] = [
  { ref: 'N2', points: [
    [-112, N2_Z], [-492, N2_Z], [-504, 281], [-515, 288], [-521.5, 298], [-523.5, 310], [-523, 341], [-522, 402]] },
  // the curves from its eastern end to the south and to the north, and the continuation of the northern one to the east
  { ref: '', points: [[-112, N2_Z], [-95, 281], [-81, 289], [-71, 302], [-66.2, 319]] },
  { ref: '', points: [[-112, N2_Z], [-98, 276], [-87, 269], [-79.5, 257], [-77, 242]] },
  { ref: '', points: [[-77, 242], [-74.5, 224], [-68, 211], [-54, 201], [-46, 199], [-26, 198]] },
];

/**
 * The points of these lines are as close together as those of mapped taxiways. `createSingleStandRow` needs this: it
 * looks for the taxiway point nearest to a stand's line, to find out which end of that line is at the taxiway.
 */
export const TAXIWAYS_BESIDE_MASTS = TAXIWAYS.map(({ ref, points }) => ({
  ref,
  points: resample(points, 40).map(roundPoint),
}));
