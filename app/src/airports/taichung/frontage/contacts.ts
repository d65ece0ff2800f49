/*
 * Bridges the gaps between the ends of the terminals' roads and the street. `planConnections`
 * finds the nearest street road for each end and plans a straight, sloping line to it in scene
 * coordinates, and `buildConnectionSurface` turns such a plan into a ribbon. The plans are plain
 * data, so the caller can both draw them and return them.
 */
import type { BufferGeometry } from 'three';
import { evenlySpaced, nearestPointOnPolyline, type PlanPoint, pointInPolygonSet } from '../../../core/plan';
import { lerpPoint, type Point } from '../../../scene/blocks/geometry/merged-shapes';
import { buildRibbonGeometry } from '../../../scene/blocks/geometry/surface-geometry';
import { DEFAULT_ROAD_WIDTH_M, type RoadSegment } from '../../../scene/blocks/roads/surfaces';
import { FORECOURT_Y } from '../forecourt/layout';
import { atHeight, toPlanPoint } from '../sheets';
import { STREET_Y, type Street } from './street';

export type FrontageConnection = {
  name: string;
  sourceRoad: RoadSegment['id'];
  estimated: true;
  /** From the terminal's road to the street. */
  points: Point[];
  width: number;
  endWidth: number;
};

/** The short roads that connect the terminals' own roads to the street. */
export const CONNECTION = { width: 6, segments: 8, maxLengthM: 18 };

/** Connects the three ends of the terminals' own roads to the street. Throws if one of them is too far from it. */
export function planConnections(
  { terminals, geometry, heightAt }: Street,
  streetRoads: readonly RoadSegment[],
): FrontageConnection[] {
  const { uphillVehicleEntry, longElevatedRoad, forecourt } = terminals.study.records;
  const ends: Record<string, Point> = {
    'upper entry': uphillVehicleEntry.samples[0],
    'domestic exit': longElevatedRoad.samples.at(-1)!,
    'ground approach': [forecourt.feederStartX, FORECOURT_Y.road, forecourt.feederZ],
  };
  // Parking aisles are left out, so that an end cannot join an aisle that happens to be nearer
  // than the street.
  const streets = streetRoads.filter(({ service }) => service !== 'parking_aisle');
  return Object.entries(ends).flatMap(([name, end]) => {
    const from = terminals.toScene(end);
    const nearest = findNearestRoad(streets, toPlanPoint(from));
    // The distance is measured to the road's line, not to its kerb. This check comes before the
    // pavement test, so even an end that already lies on pavement must be within 18 m.
    if (!nearest || nearest.distance > CONNECTION.maxLengthM)
      throw new Error('航廈與來源道路接點超過允許的估計銜接距離');
    // An end that is already on the pavement needs no connection. `flatMap` drops the empty array,
    // so the result can have fewer entries than `ends`.
    if (pointInPolygonSet(geometry.pavement_union, ...toPlanPoint(from))) return [];
    const { road, position } = nearest;
    // The far end takes the height of the street's pavement, while the near end keeps the height
    // of the terminal's road.
    const to = atHeight(position, heightAt(...position) + STREET_Y.pavement);
    const points = evenlySpaced(0, 1, CONNECTION.segments).map((t) => lerpPoint(from, to, t));
    return {
      name,
      sourceRoad: road.id,
      estimated: true,
      points,
      width: CONNECTION.width,
      endWidth: road.width ?? DEFAULT_ROAD_WIDTH_M,
    };
  });
}

export function buildConnectionSurface({ points, width, endWidth }: FrontageConnection): BufferGeometry {
  // The ribbon narrows to a narrower road but never widens: it goes from 6 to 4 for a road of 4 m,
  // and stays at 6 for one of 8 m. Passing `points.length - 1` intervals gives one width for each
  // point.
  const widths = evenlySpaced(width, Math.min(width, endWidth), points.length - 1);
  return buildRibbonGeometry(
    points.map(toPlanPoint),
    widths,
    points.map(([, y]) => y),
  );
}

export function findNearestRoad<Road extends Pick<RoadSegment, 'points'>>(roads: readonly Road[], point: PlanPoint) {
  let nearest: { road: Road; position: PlanPoint; distance: number } | undefined;
  for (const road of roads) {
    const { point: position, distance } = nearestPointOnPolyline(road.points, point);
    // On a tie the earlier road stays. Without roads the result is undefined, which callers must
    // handle.
    if (!nearest || distance < nearest.distance) nearest = { road, position, distance };
  }
  return nearest;
}
