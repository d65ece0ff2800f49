import type { FeaturePart, KaohsiungFeature } from '../../../app/src/airports/kaohsiung/scene-data';
import { WALKWAY_PROFILE } from '../../../app/src/airports/kaohsiung/terminals/parts';
import { nearestPointOnPolyline, type PlanPoint, type Polyline } from '../../../app/src/core/plan';
import { roundPoint } from '../../lib/plan';

// The domestic terminal: its mapped outline, divided into hall, annex and covered walkways. All heights are estimated
// by eye.
const HEIGHTS = { raisedRoof: 10, hall: 7.6, walkway: 4.2 };

// biome-ignore format: from east to west
const FRONTAGE: [PlanPoint, PlanPoint] = [[-497.27, 712.94], [-611.47, 710.16]];

// The front consists of the fifth and the sixth edge, which get no parapet.
// biome-ignore format: one outline
const HALL: PlanPoint[] = [
  [-479.08, 670.42], [-485.14, 670.42], [-484.63, 691.9], [-496.76, 691.35],
  FRONTAGE[0], [-554.37, 711.55], FRONTAGE[1],
  [-611.98, 696.36], [-635.73, 696.36], [-635.73, 689.68], [-654.43, 678.1], [-653.3, 652.83], [-642.31, 645.59],
  [-478.56, 648.93],
];

// biome-ignore format: one outline
const ANNEX: PlanPoint[] = [
  [-411.85, 651.16], [-412.37, 672.64], [-390.88, 673.76], [-390.27, 665.52], [-384.2, 665.97], [-384.2, 659.4],
  [-389.75, 658.84], [-389.24, 651.72],
];

// biome-ignore format: the walkways' edge towards the apron
const APRON_EDGE: PlanPoint[] = [[-714.57, 632.2], [-645.5, 634.3], [-395.3, 644.48]];
// biome-ignore format: one outline a line
const WALKWAYS: Record<string, PlanPoint[]> = {
  west: [APRON_EDGE[0], APRON_EDGE[1], [-645.59, 639.58], [-714.57, 637.36]],
  main: [APRON_EDGE[1], APRON_EDGE[2], [-395.3, 651.72], [-478.56, 648.93], [-642.31, 645.59], [-645.59, 639.58]],
};

// biome-ignore format: the two corners of each finger's tip
const FINGER_TIPS: [PlanPoint, PlanPoint][] = [
  [[-714.57, 619.66], [-708.5, 619.66]],
  [[-662.66, 620.77], [-656.59, 620.77]],
  [[-611.47, 615.31], [-603.14, 616.43]],
  [[-563.47, 617.54], [-555.76, 617.54]],
  [[-522.66, 619.1], [-514.95, 619.1]],
  [[-482.98, 620.21], [-475.27, 620.21]],
  [[-443.2, 621.33], [-434.98, 621.88]],
];

const createWalkway = (name: string, points: Polyline): FeaturePart => ({
  name,
  points,
  height: HEIGHTS.walkway,
  render_profile: WALKWAY_PROFILE,
});
const findRoot = (tip: PlanPoint) => roundPoint(nearestPointOnPolyline(APRON_EDGE, tip).point);

export const DOMESTIC_TERMINAL: Partial<KaohsiungFeature> = {
  height: HEIGHTS.raisedRoof,
  parts: [
    { name: 'domestic-main-hall', points: HALL, height: HEIGHTS.hall },
    { name: 'domestic-east-annex', points: ANNEX, height: HEIGHTS.hall },
    ...Object.entries(WALKWAYS).map(([name, points]) => createWalkway(`domestic-${name}-walkway`, points)),
    ...FINGER_TIPS.map(([west, east], i) =>
      createWalkway(`domestic-finger-${i + 1}`, [findRoot(west), west, east, findRoot(east)]),
    ),
  ],
  domestic_detail: {
    status: 'visual-estimate',
    profile: 'domestic-landside-bands-canopy',
    frontage: FRONTAGE,
    bay_spacing: 7,
    glass_bottom: 0.5,
    glass_top: 3.5,
    clerestory_bottom: 4.5,
    clerestory_top: 5.6,
    frame_width: 0.2,
    // The canopy is below the beams that carry it. If it were higher or deeper, it would hide the name sign from the
    // road.
    canopy_projection: 2.6,
    canopy_top: 6.48,
    canopy_thickness: 0.16,
  },
};
