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
  type Raycaster,
  Vector3,
} from 'three';
import { MAX_ENTRIES, type ObservationEntry } from './entry';

const TAP_PX = 12; // a finger's reach on the screen, however far the point is
const AIRCRAFT_M = 10; // its height
const LOOK = { color: 0x1acde2, size: 7, sizeAttenuation: false, transparent: true };
const BEFORE_MODEL = 0.995; // of the distance: from afar a model is smaller than its marker, and cut corners out of it
/** A marker stands on its place: round it, its lower half would lie below the ground. `scale` is half the view's height. */
const STAND = /* glsl */ `#include <project_vertex>
vMarkerOpacity = markerOpacity;
gl_Position = projectionMatrix * vec4(mvPosition.xyz * ${BEFORE_MODEL}, 1.0);
gl_Position.y += ${LOOK.size.toFixed(1)} / (2.0 * scale) * gl_Position.w;`;

/** A point for every observed aircraft that has a place, all in one draw. */
export function createObservationMarkers(group: Object3D, viewport: () => { height: number }) {
  const places = new BufferAttribute(new Float32Array(MAX_ENTRIES * 3), 3).setUsage(DynamicDrawUsage);
  const opacities = new BufferAttribute(new Float32Array(MAX_ENTRIES).fill(1), 1).setUsage(DynamicDrawUsage);
  const geometry = new BufferGeometry().setAttribute('position', places).setAttribute('markerOpacity', opacities);
  geometry.setDrawRange(0, 0);
  const material = new PointsMaterial(LOOK);
  material.onBeforeCompile = (shader) => {
    shader.vertexShader =
      `attribute float markerOpacity;\nvarying float vMarkerOpacity;\n${shader.vertexShader}`.replace(
        '#include <project_vertex>',
        STAND,
      );
    shader.fragmentShader = `varying float vMarkerOpacity;\n${shader.fragmentShader}`.replace(
      '#include <color_fragment>',
      '$&\ndiffuseColor.a *= vMarkerOpacity;',
    );
  };
  const points = new Points(geometry, material);
  points.name = 'Received positions with illustrative height';
  points.frustumCulled = points.visible = false;
  Object.assign(points.userData, { runtimeOverlay: true, taichungObservedPoints: true });
  group.add(points);
  const order: string[] = [];

  /** Of the points within reach, the tap means the one that it came nearest to on the screen. */
  function raycast({ ray, camera }: Raycaster, hits: Intersection[]): void {
    const pixel = (2 * Math.tan(MathUtils.degToRad((camera as PerspectiveCamera).fov) / 2)) / viewport().height;
    let min = TAP_PX * pixel;
    let nearest: Intersection | undefined;
    for (let index = 0; index < geometry.drawRange.count; index++) {
      const point = new Vector3().fromBufferAttribute(places, index).applyMatrix4(points.matrixWorld);
      const distance = point.clone().sub(ray.origin).dot(ray.direction);
      const apart = ray.distanceToPoint(point) / distance;
      if (distance <= 0 || apart > min) continue;
      min = apart;
      // A tap that falls short of it would first meet the runway that it stands on.
      const low = (point.y + AIRCRAFT_M - ray.origin.y) / ray.direction.y;
      nearest = { distance: low > 0 ? Math.min(low, distance) : distance, point, index, object: points };
    }
    if (nearest) hits.push(nearest);
  }
  points.raycast = raycast;

  return {
    points,
    /** Whom a tap on the point of this index means. */
    selectIndex: (index: number): string | undefined => (index < geometry.drawRange.count ? order[index] : undefined),
    write(entries: ReadonlyMap<string, ObservationEntry>): void {
      let count = 0;
      for (const { visible, position, motion, row } of entries.values()) {
        if (!visible || !position) continue;
        places.setXYZ(count, position.x, position.y, position.z);
        opacities.setX(count, motion?.opacity ?? 1);
        order[count++] = row.id;
      }
      geometry.setDrawRange(0, count);
      points.visible = places.needsUpdate = opacities.needsUpdate = count > 0;
    },
    dispose(): void {
      points.removeFromParent();
      geometry.dispose();
      material.dispose();
    },
  };
}
