import { Box3, Vector3 } from 'three';
import type { TrackPoint } from '../network-data';
import type { SampledPath } from '../track-path';

/** A section of single track that several routes share. With `reverse`, this route runs through it backwards. */
type SharedTrackPart = { index: number; start: number; end: number; reverse?: boolean };

type Reservation = {
  key: string;
  width: number;
  /** x, y, z of points along the train. Only the first `used` numbers are valid. */
  points: number[];
  used: number;
  /** Bounding box of the train with its safety margin. */
  box: Box3;
  /** Shared sections that the train occupies, as pairs of index and direction. Only the first `usedLocks` are valid. */
  locks: number[];
  usedLocks: number;
};

const SAMPLE_STEP_M = 2.5;
const MARGIN_M = 0.04;
const HEADROOM_M = 3.8;
const NO_PARTS: readonly SharedTrackPart[] = [];

const createReservation = (): Reservation => ({
  key: '',
  width: 0,
  points: [],
  used: 0,
  box: new Box3(),
  locks: [],
  usedLocks: 0,
});

/** Records which parts of the tracks are occupied by trains. Reuses its records, so that frames allocate nothing. */
export function createTrackOccupancy() {
  /** The first `count` records are reservations. The next one holds a request while it is checked. */
  const records = [createReservation()];
  let count = 0;
  const point: TrackPoint = [0, 0, 0];
  const corner = new Vector3();

  function outline(wanted: Reservation, path: SampledPath, from: number, to: number): void {
    const steps = Math.max(1, Math.ceil((to - from) / SAMPLE_STEP_M));
    wanted.used = 0;
    wanted.box.makeEmpty();
    for (let step = 0; step <= steps; step++) {
      path.sample(from + ((to - from) * step) / steps, point);
      for (let axis = 0; axis < 3; axis++) wanted.points[wanted.used++] = point[axis];
      wanted.box.expandByPoint(corner.fromArray(point));
    }
    const reach = wanted.width / 2 + MARGIN_M;
    wanted.box.expandByVector(corner.set(reach, HEADROOM_M / 2, reach));
  }

  function swap(a: number, b: number): void {
    const first = records[a];
    records[a] = records[b];
    records[b] = first;
  }

  function placeOf(key: string): number {
    for (let i = 0; i < count; i++) if (records[i].key === key) return i;
    return -1;
  }

  /**
   * Reserves `length` metres of track around `centre` for the train `key`. If another train is in the way, it returns
   * false, and the train keeps its former reservation.
   */
  function reserve(
    key: string,
    path: SampledPath,
    centre: number,
    length: number,
    sign: number,
    parts = NO_PARTS,
    width = 3.4,
  ): boolean {
    const from = Math.max(0, centre - length / 2);
    const to = Math.min(path.length, centre + length / 2);
    const wanted = records[count];
    wanted.key = key;
    wanted.width = width;
    wanted.usedLocks = 0;
    for (let i = 0; i < parts.length; i++) {
      if (parts[i].start >= to || parts[i].end <= from) continue;
      wanted.locks[wanted.usedLocks++] = parts[i].index;
      wanted.locks[wanted.usedLocks++] = parts[i].reverse ? -sign : sign;
    }
    outline(wanted, path, from, to);
    for (let i = 0; i < count; i++) {
      if (records[i].key !== key && (meetHeadOn(wanted, records[i]) || touch(wanted, records[i]))) return false;
    }

    const former = placeOf(key);
    if (former >= 0) swap(former, count);
    else records[++count] ??= createReservation();
    return true;
  }

  function release(key: string): void {
    const place = placeOf(key);
    if (place >= 0) swap(place, --count);
  }

  function clear(): void {
    count = 0;
  }

  return { reserve, release, clear };
}

function meetHeadOn(a: Reservation, b: Reservation): boolean {
  for (let i = 0; i < a.usedLocks; i += 2) {
    for (let k = 0; k < b.usedLocks; k += 2) {
      if (a.locks[i] === b.locks[k] && a.locks[i + 1] !== b.locks[k + 1]) return true;
    }
  }
  return false;
}

function touch(a: Reservation, b: Reservation): boolean {
  if (!a.box.intersectsBox(b.box)) return false;
  const apart = (a.width + b.width) / 2 + MARGIN_M;
  for (let i = 0; i < a.used; i += 3) {
    for (let k = 0; k < b.used; k += 3) {
      const dx = a.points[i] - b.points[k];
      const dz = a.points[i + 2] - b.points[k + 2];
      if (dx * dx + dz * dz <= apart * apart && Math.abs(a.points[i + 1] - b.points[k + 1]) < HEADROOM_M) return true;
    }
  }
  return false;
}
