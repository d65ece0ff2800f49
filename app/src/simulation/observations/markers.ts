import {
  BufferAttribute,
  BufferGeometry,
  DynamicDrawUsage,
  type Intersection,
  MathUtils,
  type Object3D,
  type PerspectiveCamera,
  Points,
  PointsMaterial,
  type Ray,
  type Raycaster,
  Vector3,
} from 'three';
import { MAX_ENTRIES, type ObservationEntry } from './entry';

const TAP_RADIUS_PX = 12; // a tap selects a point within this distance on the screen
const AIRCRAFT_HEIGHT_M = 10;
const LOOK = { color: 0x1acde2, size: 7, sizeAttenuation: false, transparent: true };
const DEPTH_SCALE = 0.995; // moves points towards the camera, so that small models don't hide parts of them
/**
 * Shader code that moves each point up by half its size. Otherwise the ground would hide its lower half. `scale` is
 * half the view's height.
 */
const VERTEX_PROJECTION = /* glsl */ `#include <project_vertex>
vMarkerOpacity = markerOpacity;
gl_Position = projectionMatrix * vec4(mvPosition.xyz * ${DEPTH_SCALE}, 1.0);
gl_Position.y += ${LOOK.size.toFixed(1)} / (2.0 * scale) * gl_Position.w;`;

/** Returns the distance at which a ray reaches a height, or Infinity. */
function distanceToHeight({ origin, direction }: Ray, height: number): number {
  const distance = (height - origin.y) / direction.y;
  return distance > 0 ? distance : Infinity;
}

/** Draws a point for every visible observed aircraft, all in one draw call. */
export function createObservationMarkers(group: Object3D, viewport: () => { height: number }) {
  const positions = new BufferAttribute(new Float32Array(MAX_ENTRIES * 3), 3).setUsage(DynamicDrawUsage);
  const opacities = new BufferAttribute(new Float32Array(MAX_ENTRIES).fill(1), 1).setUsage(DynamicDrawUsage);
  const geometry = new BufferGeometry().setAttribute('position', positions).setAttribute('markerOpacity', opacities);
  geometry.setDrawRange(0, 0);
  const material = new PointsMaterial(LOOK);
  material.onBeforeCompile = (shader) => {
    shader.vertexShader =
      `attribute float markerOpacity;\nvarying float vMarkerOpacity;\n${shader.vertexShader}`.replace(
        '#include <project_vertex>',
        VERTEX_PROJECTION,
      );
    shader.fragmentShader = `varying float vMarkerOpacity;\n${shader.fragmentShader}`.replace(
      '#include <color_fragment>',
      '$&\ndiffuseColor.a *= vMarkerOpacity;',
    );
  };
  const points = new Points(geometry, material);
  points.name = 'Received positions with illustrative height';
  points.frustumCulled = false;
  points.visible = false;
  Object.assign(points.userData, { runtimeOverlay: true, taichungObservedPoints: true });
  group.add(points);
  const ids: string[] = [];

  type FoundPoint = { index: number; point: Vector3; distance: number };

  /** Returns the point with the smallest angle to the ray, seen from the ray's origin, up to `maxAngle` radians. */
  function findPointNear(ray: Ray, maxAngle: number): FoundPoint | undefined {
    let nearestAngle = maxAngle;
    let nearest: FoundPoint | undefined;
    for (let index = 0; index < geometry.drawRange.count; index++) {
      const point = new Vector3().fromBufferAttribute(positions, index).applyMatrix4(points.matrixWorld);
      const distance = point.clone().sub(ray.origin).dot(ray.direction);
      const angle = ray.distanceToPoint(point) / distance;
      const isBehindCamera = distance <= 0;
      if (isBehindCamera || angle > nearestAngle) continue;
      nearestAngle = angle;
      nearest = { index, point, distance };
    }
    return nearest;
  }

  /** Selects the point that is nearest to a tap on the screen, within `TAP_RADIUS_PX`. */
  function raycast({ ray, camera }: Raycaster, hits: Intersection[]): void {
    const anglePerPixel = (2 * Math.tan(MathUtils.degToRad((camera as PerspectiveCamera).fov) / 2)) / viewport().height;
    const nearest = findPointNear(ray, TAP_RADIUS_PX * anglePerPixel);
    if (!nearest) return;
    const { index, point, distance: distanceToPoint } = nearest;
    // Seen from above, the ray can hit the runway before it gets to the aircraft's point, and the nearest hit wins. So
    // report the distance at which the ray comes down to the top of the aircraft, if that is shorter.
    const distanceToAircraftTop = distanceToHeight(ray, point.y + AIRCRAFT_HEIGHT_M);
    const hitDistance = Math.min(distanceToPoint, distanceToAircraftTop);
    hits.push({ distance: hitDistance, point, index, object: points });
  }
  points.raycast = raycast;

  return {
    points,
    /** Returns the id of the aircraft whose point has this index. */
    selectIndex: (index: number): string | undefined => (index < geometry.drawRange.count ? ids[index] : undefined),
    update(entries: ReadonlyMap<string, ObservationEntry>): void {
      let count = 0;
      for (const { visible, position, motion, row } of entries.values()) {
        if (!visible || !position) continue;
        positions.setXYZ(count, position.x, position.y, position.z);
        opacities.setX(count, motion?.opacity ?? 1);
        ids[count++] = row.id;
      }
      geometry.setDrawRange(0, count);
      const hasPoints = count > 0;
      points.visible = hasPoints;
      positions.needsUpdate = hasPoints;
      opacities.needsUpdate = hasPoints;
    },
    dispose(): void {
      points.removeFromParent();
      geometry.dispose();
      material.dispose();
    },
  };
}
