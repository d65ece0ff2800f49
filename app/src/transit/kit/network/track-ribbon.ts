import { BufferAttribute, BufferGeometry, Float32BufferAttribute, Vector2 } from 'three';
import { computeSmoothNormals } from '../../../scene/blocks/geometry/surface-geometry';
import type { TrackPoint } from '../network-data';
import type { TrackPath } from '../track-path';

const SAME_PLACE_M = 0.001;
const DIRECTION_REACH_M = 0.2;

/**
 * A strip along the drawn part of a path. `offset` is to the right of increasing distance, `skirt` the depth of a closed
 * beam under it. Texture places are metres: across, and along the path.
 */
export function buildTrackRibbon(
  path: TrackPath,
  width: number,
  offset = 0,
  lift = 0,
  undergroundOnly = false,
  skirt = 0,
  predicate?: (distance: number) => boolean,
): BufferGeometry {
  const [start, end] = path.visible_range ?? [0, path.length];
  const breaks = [start];
  for (const distance of path.distances) {
    if (distance > breaks.at(-1)! + SAME_PLACE_M && distance < end - SAME_PLACE_M) breaks.push(distance);
  }
  breaks.push(end);

  const positions: number[] = [];
  const uvs: number[] = [];
  const edges = [offset + width / 2, offset - width / 2];
  const drops = skirt ? [0, skirt] : [0];
  const direction = (from: TrackPoint, to: TrackPoint) => new Vector2(to[0] - from[0], to[2] - from[2]).normalize();
  for (const distance of breaks) {
    const point = path.sample(distance);
    const incoming = direction(path.sample(Math.max(start, distance - DIRECTION_REACH_M)), point);
    const outgoing = direction(point, path.sample(Math.min(end, distance + DIRECTION_REACH_M)));
    if (outgoing.lengthSq() === 0) outgoing.copy(incoming);
    const mitre = incoming.add(outgoing).normalize();
    mitre.divideScalar(Math.max(0.5, mitre.dot(outgoing)));
    for (const drop of drops) {
      for (const edge of edges) {
        positions.push(point[0] - mitre.y * edge, point[1] + lift - drop, point[2] + mitre.x * edge);
        uvs.push(edge, distance);
      }
    }
  }

  const ring = skirt ? [0, 1, 3, 2] : [0, 1]; // right, left, and back underneath
  const index: number[] = [];
  for (let i = 0; i + 1 < breaks.length; i++) {
    const middle = (breaks[i] + breaks[i + 1]) / 2;
    if ((undergroundOnly && !path.isUnderground(middle)) || predicate?.(middle) === false) continue;
    for (let face = 0; face < (skirt ? ring.length : 1); face++) {
      const a = i * ring.length + ring[face];
      const b = i * ring.length + ring[(face + 1) % ring.length];
      index.push(a, a + ring.length, b, b, a + ring.length, b + ring.length);
    }
  }
  return new BufferGeometry()
    .setAttribute('position', new Float32BufferAttribute(positions, 3))
    .setAttribute('normal', new BufferAttribute(computeSmoothNormals(positions, index), 3))
    .setAttribute('uv', new Float32BufferAttribute(uvs, 2))
    .setIndex(index);
}
