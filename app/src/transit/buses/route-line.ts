import { BufferGeometry, Float32BufferAttribute, LineBasicMaterial, LineSegments, type Object3D } from 'three';
import type { Polyline } from '../../core/plan';
import { findNearestAnchor, type RoutePiece } from './coaches';

const ABOVE_ROAD_M = 0.2;

/** Draws the route of the selected coach as a line on the road. */
export function createRouteLine(parent: Object3D) {
  const material = new LineBasicMaterial({ color: 0x39b4ba, transparent: true, opacity: 0.85, depthWrite: false });
  const line = new LineSegments(new BufferGeometry(), material);
  line.name = 'Selected coach official route within 1km';
  line.visible = false;
  parent.add(line);
  let drawn: { path: RoutePiece; anchors: Polyline } | undefined;

  function rebuildLine(path: RoutePiece, anchors: Polyline): void {
    const { points, elevations } = path;
    const corner = (i: number) => [points[i][0], elevations[i] + ABOVE_ROAD_M, points[i][1]];
    const isInZone = points.map(([x, z]) => findNearestAnchor(anchors, x, z) !== undefined);
    const corners = points.flatMap((_, i) => {
      const isSegmentInZone = isInZone[i - 1] && isInZone[i];
      return isSegmentInZone ? [...corner(i - 1), ...corner(i)] : [];
    });
    line.geometry.dispose();
    line.geometry = new BufferGeometry().setAttribute('position', new Float32BufferAttribute(corners, 3));
    drawn = { path, anchors };
  }

  return {
    /** Hides the line if `path` is undefined. */
    show(path: RoutePiece | undefined, anchors: Polyline): void {
      if (path && (path !== drawn?.path || anchors !== drawn.anchors)) rebuildLine(path, anchors);
      line.visible = path !== undefined;
    },
    dispose(): void {
      line.geometry.dispose();
      material.dispose();
    },
  };
}
