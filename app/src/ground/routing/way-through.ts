import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import { distance } from '../../core/plan';
import { secondsFor } from './way-out-search';

/** Where a vehicle is after so many metres, to be asked from near to far; null beyond the end of its way. */
type WayAhead = (metres: number) => GroundPose | null;

type WayTests = {
  /** Whether an aircraft comes there, within so many seconds. */
  isCrossed(place: GroundPose, withinS?: number): boolean;
  /** Who meets somebody on an aircraft's way would have to wait there. */
  isClear?(place: GroundPose): boolean;
  speedMps: number;
};

/** `haltsM`: so far before an aircraft's way a vehicle waits. Who stood at its edge would be caught by the next report. */
const LOOK = { everyM: 2, haltsM: 15, maxM: 120 };

/** Whether a vehicle gets along its own way to where no aircraft comes, before one comes to it. */
export function leadsThrough(way: WayAhead, { isCrossed, isClear = () => true, speedMps }: WayTests): boolean {
  let isOnWay = false;
  for (let metres = 0; metres < LOOK.maxM; metres += LOOK.everyM) {
    const place = way(metres);
    if (!place) break;
    if (!isCrossed(place)) {
      if (isOnWay) return isClear(place);
      if (metres > LOOK.haltsM) return true;
    } else if (isCrossed(place, secondsFor(metres, speedMps))) return false;
    else isOnWay = true;
    if (isOnWay && metres > 0 && !isClear(place)) return false;
  }
  return !isOnWay;
}

/** Along a route from one of its places, forwards or back. */
export function wayAlong(start: GroundPose, route: readonly GroundPose[], from: number, step = 1): WayAhead {
  let place = start;
  let index = from;
  let driven = 0;
  return (metres) => {
    for (; driven < metres; index += step) {
      const next = route[index];
      if (!next) return null;
      driven += distance(place.point, next.point);
      place = next;
    }
    return place;
  };
}
