import { boundsOf, type PlanBounds, type Polyline, pointInPolygon } from '../../core/plan';
import type { AirportSceneData } from '../../scene/contracts/scene-data';

export type ApronTest = (point: readonly [x: number, y: number, z: number]) => boolean;

const DEFAULT_WIDTH_M = 23;
const MARGIN_M = 1;

/**
 * Returns a function that tells whether a scene point lies on an apron and clear of the centre lines of all taxiways
 * and runways. It runs for many aircraft in each frame, so it compares bounds first.
 */
export function createApronTest({
  aprons,
  taxiways,
  features,
}: Pick<AirportSceneData, 'aprons' | 'taxiways' | 'features'>): ApronTest {
  const runways = features.filter((feature) => feature.kind === 'runway');
  const areas = aprons.map(({ points }) => ({ points, bounds: boundsOf(points) }));
  const lines = [...taxiways, ...runways].map(({ points = [], width }) => {
    const clearance = (width ?? DEFAULT_WIDTH_M) / 2 + MARGIN_M;
    return { points, clearance, bounds: boundsOf(points, clearance) };
  });

  return ([x, , z]) => {
    let onApron = false;
    for (const area of areas) {
      if (!isWithin(area.bounds, x, z) || !pointInPolygon(area.points, x, z)) continue;
      onApron = true;
      break;
    }
    if (!onApron) return false;
    for (const line of lines)
      if (isWithin(line.bounds, x, z) && isNearLine(line.points, line.clearance, x, z)) return false;
    return true;
  };
}

const isWithin = ([minX, maxX, minZ, maxZ]: PlanBounds, x: number, z: number) =>
  x >= minX && x <= maxX && z >= minZ && z <= maxZ;

/** Returns whether (x, z) lies beside a segment of the line, and is closer to it than `clearance`. */
function isNearLine(points: Polyline, clearance: number, x: number, z: number): boolean {
  for (let i = 1; i < points.length; i++) {
    const [ax, az] = points[i - 1];
    const dx = points[i][0] - ax;
    const dz = points[i][1] - az;
    const t = ((x - ax) * dx + (z - az) * dz) / (dx * dx + dz * dz || 1);
    if (t >= 0 && t <= 1 && Math.hypot(ax + dx * t - x, az + dz * t - z) < clearance) return true;
  }
  return false;
}
