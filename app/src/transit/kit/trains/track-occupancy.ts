import { Box3, Vector3 } from 'three';
import type { TrackPoint } from '../network-data';
import type { SampledPath } from '../track-path';

/**
 * Where a route runs on a single track that it shares with other routes. `index` identifies this section of track.
 * `start` and `end` are distances along the route. Routes with `reverse` run through the section in the opposite
 * direction to those without.
 */
type SharedSection = { index: number; start: number; end: number; reverse?: boolean };

type TrackReservation = {
  key: string;
  width: number;
  /** x, y, z of points along the train. Only the first `coordinateCount` numbers are valid. */
  points: number[];
  coordinateCount: number;
  /** Bounding box of the train with its safety margin. */
  box: Box3;
  /**
   * The shared sections on which the train stands, as a flat list: `index` of the section, direction of the train,
   * `index`, direction and so on. Only the first `pairsLength` numbers are valid.
   */
  sectionDirectionPairs: number[];
  pairsLength: number;
};

const SAMPLE_STEP_M = 2.5;
const MARGIN_M = 0.04;
const HEADROOM_M = 3.8;
const NO_SHARED_SECTIONS: readonly SharedSection[] = [];

const createEmptyReservation = (): TrackReservation => ({
  key: '',
  width: 0,
  points: [],
  coordinateCount: 0,
  box: new Box3(),
  sectionDirectionPairs: [],
  pairsLength: 0,
});

/** Records which parts of the tracks are occupied by trains. Reuses its records, so that frames allocate nothing. */
export function createTrackOccupancy() {
  /**
   * The first `count` records are reservations. The next one is a draft: `reserve` fills it in, and keeps it only if no
   * other train is in the way.
   */
  const records = [createEmptyReservation()];
  let count = 0;
  const point: TrackPoint = [0, 0, 0];
  const scratch = new Vector3();

  function sampleOccupiedTrack(candidate: TrackReservation, path: SampledPath, from: number, to: number): void {
    const steps = Math.max(1, Math.ceil((to - from) / SAMPLE_STEP_M));
    candidate.coordinateCount = 0;
    candidate.box.makeEmpty();
    for (let step = 0; step <= steps; step++) {
      path.sample(from + ((to - from) * step) / steps, point);
      for (let axis = 0; axis < 3; axis++) candidate.points[candidate.coordinateCount++] = point[axis];
      candidate.box.expandByPoint(scratch.fromArray(point));
    }
    const marginM = candidate.width / 2 + MARGIN_M;
    candidate.box.expandByVector(scratch.set(marginM, HEADROOM_M / 2, marginM));
  }

  function swap(a: number, b: number): void {
    const first = records[a];
    records[a] = records[b];
    records[b] = first;
  }

  function findIndex(key: string): number {
    for (let i = 0; i < count; i++) if (records[i].key === key) return i;
    return -1;
  }

  /**
   * Reserves `length` metres of track around `centre` for the train `key`. Returns false if another train is in the
   * way. The train `key` then keeps its previous reservation.
   */
  function reserve(
    key: string,
    path: SampledPath,
    centre: number,
    length: number,
    sign: number,
    sections = NO_SHARED_SECTIONS,
    width = 3.4,
  ): boolean {
    const from = Math.max(0, centre - length / 2);
    const to = Math.min(path.length, centre + length / 2);
    const candidate = records[count];
    candidate.key = key;
    candidate.width = width;
    candidate.pairsLength = 0;
    for (let i = 0; i < sections.length; i++) {
      if (sections[i].start >= to || sections[i].end <= from) continue;
      candidate.sectionDirectionPairs[candidate.pairsLength++] = sections[i].index;
      candidate.sectionDirectionPairs[candidate.pairsLength++] = sections[i].reverse ? -sign : sign;
    }
    sampleOccupiedTrack(candidate, path, from, to);
    for (let i = 0; i < count; i++) {
      if (records[i].key !== key && (isOpposing(candidate, records[i]) || isOverlapping(candidate, records[i])))
        return false;
    }

    const formerIndex = findIndex(key);
    if (formerIndex >= 0) {
      swap(formerIndex, count);
      return true;
    }
    count++;
    records[count] ??= createEmptyReservation(); // for the next call
    return true;
  }

  /** Reserves a path from end to end. */
  function reservePath(key: string, path: SampledPath, width: number): boolean {
    const forwards = 1;
    return reserve(key, path, path.length / 2, path.length, forwards, NO_SHARED_SECTIONS, width);
  }

  function release(key: string): void {
    const index = findIndex(key);
    if (index >= 0) swap(index, --count);
  }

  function clear(): void {
    count = 0;
  }

  return { reserve, reservePath, release, clear };
}

function isOpposing(a: TrackReservation, b: TrackReservation): boolean {
  for (let i = 0; i < a.pairsLength; i += 2) {
    for (let k = 0; k < b.pairsLength; k += 2) {
      const isSameSection = a.sectionDirectionPairs[i] === b.sectionDirectionPairs[k];
      const isSameDirection = a.sectionDirectionPairs[i + 1] === b.sectionDirectionPairs[k + 1];
      if (isSameSection && !isSameDirection) return true;
    }
  }
  return false;
}

function isOverlapping(a: TrackReservation, b: TrackReservation): boolean {
  if (!a.box.intersectsBox(b.box)) return false;
  const minDistance = (a.width + b.width) / 2 + MARGIN_M;
  for (let i = 0; i < a.coordinateCount; i += 3) {
    for (let k = 0; k < b.coordinateCount; k += 3) {
      const dx = a.points[i] - b.points[k];
      const dy = a.points[i + 1] - b.points[k + 1];
      const dz = a.points[i + 2] - b.points[k + 2];
      if (dx * dx + dz * dz <= minDistance * minDistance && Math.abs(dy) < HEADROOM_M) return true;
    }
  }
  return false;
}
