import { BufferAttribute, BufferGeometry, Float32BufferAttribute, Vector2 } from 'three';
import { computeSmoothNormals } from '../../../scene/blocks/geometry/surface-geometry';
import type { TrackPoint } from '../network-data';
import type { TrackPath } from '../track-path';

const MIN_SPACING_M = 0.001;
const DIRECTION_REACH_M = 0.2;
const MAX_MITER = 2;

const horizontalDirection = (from: TrackPoint, to: TrackPoint) =>
  new Vector2(to[0] - from[0], to[2] - from[2]).normalize();

/**
 * Returns the mean of the directions before and after a point of a path. At a corner, the vector is longer than 1, so
 * that a strip keeps its width there. Its length is at most `MAX_MITER`.
 */
function miterDirectionAt(path: TrackPath, distance: number, start: number, end: number): Vector2 {
  const point = path.sample(distance);
  const incoming = horizontalDirection(path.sample(Math.max(start, distance - DIRECTION_REACH_M)), point);
  const outgoing = horizontalDirection(point, path.sample(Math.min(end, distance + DIRECTION_REACH_M)));
  if (outgoing.lengthSq() === 0) outgoing.copy(incoming); // at the end of the path
  const mean = incoming.add(outgoing).normalize();
  const cosOfHalfTurn = mean.dot(outgoing);
  return mean.divideScalar(Math.max(1 / MAX_MITER, cosOfHalfTurn));
}

/**
 * Builds a flat strip along a path, within its `visible_range`. `offset` moves the strip to the right, as seen towards
 * increasing distance; `lift` raises it. With `skirt`, it also gets sides and a bottom, that many metres deep.
 * `undergroundOnly` leaves out the sections above ground. The UVs are metres across and along the path.
 */
export function buildTrackRibbon(
  path: TrackPath,
  width: number,
  offset = 0,
  lift = 0,
  undergroundOnly = false,
  skirt = 0,
  isIncluded?: (distance: number) => boolean,
): BufferGeometry {
  const [start, end] = path.visible_range ?? [0, path.length];
  const sectionDistances = [start];
  for (const distance of path.distances) {
    if (distance > sectionDistances.at(-1)! + MIN_SPACING_M && distance < end - MIN_SPACING_M)
      sectionDistances.push(distance);
  }
  sectionDistances.push(end);

  const positions: number[] = [];
  const uvs: number[] = [];
  const edgeOffsets = [offset + width / 2, offset - width / 2];
  const depths = skirt ? [0, skirt] : [0];
  for (const distance of sectionDistances) {
    const [x, y, z] = path.sample(distance);
    const forwards = miterDirectionAt(path, distance, start, end);
    for (const drop of depths) {
      for (const edge of edgeOffsets) {
        positions.push(x - forwards.y * edge, y + lift - drop, z + forwards.x * edge);
        uvs.push(edge, distance);
      }
    }
  }

  const cornerOrder = skirt ? [0, 1, 3, 2] : [0, 1]; // top right, top left, bottom left, bottom right
  const index: number[] = [];
  for (let i = 0; i + 1 < sectionDistances.length; i++) {
    const middle = (sectionDistances[i] + sectionDistances[i + 1]) / 2;
    if ((undergroundOnly && !path.isUnderground(middle)) || isIncluded?.(middle) === false) continue;
    for (let face = 0; face < (skirt ? cornerOrder.length : 1); face++) {
      const a = i * cornerOrder.length + cornerOrder[face];
      const b = i * cornerOrder.length + cornerOrder[(face + 1) % cornerOrder.length];
      index.push(a, a + cornerOrder.length, b, b, a + cornerOrder.length, b + cornerOrder.length);
    }
  }
  return new BufferGeometry()
    .setAttribute('position', new Float32BufferAttribute(positions, 3))
    .setAttribute('normal', new BufferAttribute(computeSmoothNormals(positions, index), 3))
    .setAttribute('uv', new Float32BufferAttribute(uvs, 2))
    .setIndex(index);
}
