import { type BufferGeometry, ExtrudeGeometry, Shape, Vector2 } from 'three';
import { boxCentre, distance, edgesOf, type PlanPoint, type Polyline, scaleAbout } from '../../../core/plan';

export { between, boxCentre, resample as resampleLine } from '../../../core/plan';
export { bare } from '../geometry/join-geometries';

// On its way out: airports still take these from here.
/** The ring raised straight up from height `base` by `depth`, with floor and roof. */
export function prism(ring: Polyline, depth: number, base: number): BufferGeometry {
  const shape = new Shape(ring.map(([x, z]) => new Vector2(x, -z)));
  return new ExtrudeGeometry(shape, { depth, bevelEnabled: false }).rotateX(-Math.PI / 2).translate(0, base, 0);
}

export const scaleRing = (ring: Polyline, factor: number): PlanPoint[] => scaleAbout(ring, boxCentre(ring), factor);

export const sidesOf = (ring: Polyline) =>
  edgesOf(ring).map(([from, to]) => ({ from, to, length: distance(from, to) }));
