/*
 * Keeps one line object in the scene and refills it when another coach is selected. `show`
 * compares the path and the stops with those drawn last, rebuilds the geometry only if one of them
 * differs, and sets the visibility. `dispose` frees the geometry and the material, but leaves the
 * line in its parent.
 */
import { BufferGeometry, Float32BufferAttribute, LineBasicMaterial, LineSegments, type Object3D } from 'three';
import type { Polyline } from '../../core/plan';
import { type CoachPath, findNearestAirportStop } from './coaches';

const ABOVE_ROAD_M = 0.2;

/** Draws the route of the selected coach as a line on the road. */
export function createRouteLine(parent: Object3D) {
  const material = new LineBasicMaterial({ color: 0x39b4ba, transparent: true, opacity: 0.85, depthWrite: false });
  const line = new LineSegments(new BufferGeometry(), material);
  line.name = 'Selected coach official route within 1km';
  line.visible = false;
  parent.add(line);
  let drawn: { path: CoachPath; airportStops: Polyline } | undefined;

  function redrawLine(path: CoachPath, airportStops: Polyline): void {
    const { points, elevations } = path;
    const coordinatesOf = (i: number) => [points[i][0], elevations[i] + ABOVE_ROAD_M, points[i][1]];
    const isNearAirport = points.map(([x, z]) => findNearestAirportStop(airportStops, x, z) !== undefined);
    // `LineSegments` reads vertices in pairs, so inner points are written twice. A segment needs
    // both ends near a stop: with near flags true, true, false, only the first one is drawn. Index
    // 0 has no predecessor and adds nothing.
    const segmentCoordinates = points.flatMap((_, i) => {
      const shouldDraw = isNearAirport[i - 1] && isNearAirport[i];
      return shouldDraw ? [...coordinatesOf(i - 1), ...coordinatesOf(i)] : [];
    });
    // Replacing the geometry does not free the old one's GPU buffers.
    line.geometry.dispose();
    line.geometry = new BufferGeometry().setAttribute('position', new Float32BufferAttribute(segmentCoordinates, 3));
    drawn = { path, airportStops };
  }

  return {
    /** Hides the line if `path` is undefined. */
    show(path: CoachPath | undefined, airportStops: Polyline): void {
      // Compared by identity, so a path changed in place is not redrawn.
      if (path && (path !== drawn?.path || airportStops !== drawn.airportStops)) redrawLine(path, airportStops);
      line.visible = path !== undefined;
    },
    dispose(): void {
      line.geometry.dispose();
      material.dispose();
    },
  };
}
