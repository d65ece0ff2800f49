import { type Footprint, footprintPart } from '../../aircraft/placement/footprints';
import type { StandPlacer } from '../../aircraft/placement/stand-placement';
import { distanceToSegment, nearestOnSegment } from '../../scene/blocks/geometry/plan-functions';
import type { PlanPoint } from '../../scene/blocks/geometry/surface-geometry';
import type { AirportSceneData } from '../../scene/contracts/scene-data';
import { boxCorners, newBox, writeBox } from '../routing/boxes';
import { createPavementMap } from '../routing/pavement-map';
import { boundsMeet, boundsOf, createPlanCells } from '../routing/plan-cells';
import { planDistance } from '../vehicles/motion';

export type ShuttleGround = Pick<AirportSceneData, 'aprons' | 'roads' | 'surfaceLayout'>;

export type ShuttleDrivableArea = {
  contains(point: PlanPoint): boolean;
  /** The nearest place on a service road that is close by; else the point itself. */
  roadPoint(point: PlanPoint): PlanPoint;
};

type Capsule = { a: PlanPoint; b: PlanPoint; radius: number };

const BUS = { halfLength: 4.6, halfWidth: 1.4, minY: 0.2, maxY: 3.7 };
const CIRCLE_CORNERS = 12;
const ROAD = { usualM: 6, leastRadiusM: 2.5, fromApronM: 80, drawsFromM: 8 };
const OUTLINE_STEP_M = 3;
const CELL_M = 32;
const NOBODY: readonly Footprint[] = [];

const areas = new WeakMap<ShuttleGround, ShuttleDrivableArea>();

/** The aprons, and the service roads on and near them. */
export function shuttleDrivableArea(data: ShuttleGround): ShuttleDrivableArea {
  let area = areas.get(data);
  if (!area) areas.set(data, (area = mapArea(data)));
  return area;
}

function mapArea({ aprons, roads = [], surfaceLayout }: ShuttleGround): ShuttleDrivableArea {
  const paving = createPavementMap({
    aprons: surfaceLayout?.aprons.map(([points, ...holes]) => ({ points, holes })) ?? aprons,
  });
  const isOnApron = (point: PlanPoint) => paving.available && paving.point(point);
  const edges = aprons.map(({ points }) => ({ points, bounds: boundsOf(points) }));
  const isNearApron = ([x, z]: PlanPoint) =>
    isOnApron([x, z]) ||
    edges.some(
      ({ points, bounds }) =>
        boundsMeet(bounds, x, z, ROAD.fromApronM) &&
        points.some((a, index) => distanceToSegment(a, points[(index + 1) % points.length], x, z) <= ROAD.fromApronM),
    );

  const cells = createPlanCells(CELL_M, (): Capsule[] => []);
  for (const { highway, service, earthwork, tunnel, bridge, points, width = ROAD.usualM } of roads) {
    if (highway !== 'service' || service === 'parking_aisle' || earthwork || bridge || (tunnel && tunnel !== 'no'))
      continue;
    const radius = Math.max(ROAD.leastRadiusM, width / 2);
    for (const [index, b] of points.slice(1).entries()) {
      const a = points[index];
      if (!isNearApron([(a[0] + b[0]) / 2, (a[1] + b[1]) / 2])) continue;
      for (const cell of cells.under(boundsOf([a, b], radius + ROAD.drawsFromM))) cell.push({ a, b, radius });
    }
  }

  return {
    contains: (point) =>
      isOnApron(point) ||
      (cells.at(...point)?.some(({ a, b, radius }) => distanceToSegment(a, b, ...point) <= radius) ?? false),
    roadPoint(point) {
      let nearest = { place: point, distance: Infinity };
      for (const { a, b, radius } of cells.at(...point) ?? []) {
        const place = between(a, b, nearestOnSegment(a, b, ...point));
        const distance = planDistance(place, point);
        if (distance <= radius + ROAD.drawsFromM && distance < nearest.distance) nearest = { place, distance };
      }
      return nearest.place;
    },
  };
}

export const between = (a: PlanPoint, b: PlanPoint, share: number): [number, number] => [
  a[0] + (b[0] - a[0]) * share,
  a[1] + (b[1] - a[1]) * share,
];

/** The room of a bus, or with a radius that of a circle. */
export function shuttleEnvelope(point: PlanPoint, yaw = 0, radius?: number, margin = 0): Footprint {
  const polygon = radius
    ? Array.from({ length: CIRCLE_CORNERS }, (_, corner): PlanPoint => {
        const angle = (corner * 2 * Math.PI) / CIRCLE_CORNERS;
        return [point[0] + radius * Math.cos(angle), point[1] + radius * Math.sin(angle)];
      })
    : boxCorners(writeBox(newBox(), point, yaw, BUS.halfLength + margin, BUS.halfWidth + margin));
  const part = footprintPart(polygon, BUS, (corner) => corner);
  const u: PlanPoint = [Math.cos(yaw), -Math.sin(yaw)];
  return { model: 'SERVICE', center: point, u, bounds: part.bounds, wheels: polygon, parts: [part] };
}

/** On the drivable area, and clear of what is built and of the `occupied` ground. */
export function isShuttlePoseClear(
  data: ShuttleGround,
  standLayout: Pick<StandPlacer, 'clear'>,
  point: PlanPoint,
  yaw: number,
  occupied = NOBODY,
  radius?: number,
  margin = 0,
): boolean {
  const area = shuttleDrivableArea(data);
  const envelope = shuttleEnvelope(point, yaw, radius, margin);
  const { polygon } = envelope.parts[0];
  for (const [index, a] of polygon.entries()) {
    const b = polygon[(index + 1) % polygon.length];
    const steps = Math.max(1, Math.ceil(planDistance(a, b) / OUTLINE_STEP_M));
    for (let step = 0; step < steps; step++) if (!area.contains(between(a, b, step / steps))) return false;
  }
  return standLayout.clear(envelope, occupied);
}
