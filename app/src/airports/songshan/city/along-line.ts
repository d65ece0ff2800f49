import { distance, type PlanPoint, type Polyline } from '../../../core/plan';

/** A place on a line, with the direction and the ends of the segment on which it lies. */
export type LineStation = { x: number; z: number; dx: number; dz: number; from: PlanPoint; to: PlanPoint };

export function* stationsAlong(line: Polyline, firstM: number, everyM: number): Generator<LineStation> {
  let ahead = firstM;
  for (let i = 1; i < line.length; i++) {
    const [from, to] = [line[i - 1], line[i]];
    const length = distance(from, to);
    const [dx, dz] = [(to[0] - from[0]) / length, (to[1] - from[1]) / length];
    for (; ahead <= length; ahead += everyM)
      yield { x: from[0] + dx * ahead, z: from[1] + dz * ahead, dx, dz, from, to };
    ahead -= length;
  }
}
