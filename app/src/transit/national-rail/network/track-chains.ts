import type { PlanPoint } from '../../../core/plan';
import { headingOf, type RailPath } from './paths';

/** One track of a chain. `reverse` means that trains run from its last point to its first. */
export type TrackLink = { index: number; reverse: boolean };
/** Tracks at stations, by index: those used in the direction of travel, and those of the opposite direction. */
export type DirectionTracks = { sameDirection: ReadonlySet<number>; oppositeDirection: ReadonlySet<number> };

const JOIN = { headingM: 8, minScore: 0.45, reachM: 16_000 };

export const dot = (a: PlanPoint, b: PlanPoint) => a[0] * b[0] + a[1] * b[1];

/** Returns a function that lists a track together with the tracks before and after it, in the order of travel. */
export function createTrackChains(paths: readonly RailPath[]) {
  const tips = paths.map((path) => {
    const [start, end] = [headingOf(path, 0, JOIN.headingM), headingOf(path, path.length, path.length - JOIN.headingM)];
    return [
      { point: path.points[0], heading: start },
      { point: path.points.at(-1)!, heading: end },
    ];
  });

  /** Returns the tracks that continue from the end of a track, the straightest first. */
  function findContinuations(link: TrackLink): TrackLink[] {
    const from = tips[link.index][link.reverse ? 0 : 1];
    const continuations: (TrackLink & { score: number })[] = [];
    for (const [index, ends] of tips.entries()) {
      if (index === link.index || paths[index].system !== paths[link.index].system) continue;
      for (const [end, { point, heading }] of ends.entries()) {
        const score = -dot(from.heading, heading);
        if (point[0] === from.point[0] && point[2] === from.point[2] && score > JOIN.minScore)
          continuations.push({ index, reverse: end === 1, score });
      }
    }
    return continuations.sort((a, b) => b.score - a.score);
  }

  /** Whether a track leads to the track that trains of the opposite direction use at the next station. */
  function leadsToOppositeTrack(first: TrackLink, { sameDirection, oppositeDirection }: DirectionTracks): boolean {
    let track: TrackLink | undefined = first;
    let coveredM = 0;
    while (track && coveredM < JOIN.reachM) {
      if (sameDirection.has(track.index)) return false;
      if (oppositeDirection.has(track.index)) return true;
      coveredM += paths[track.index].length;
      const continuations = findContinuations(track);
      const stationTrack = continuations.find(({ index }) => sameDirection.has(index) || oppositeDirection.has(index));
      track = stationTrack ?? continuations[0];
    }
    return false;
  }

  /**
   * Lists the tracks that follow a track. At a switch, takes the straightest one that does not lead to the tracks of
   * the opposite direction.
   */
  function followLine(from: TrackLink, directionTracks: DirectionTracks, used: Set<number>): TrackLink[] {
    const chain: TrackLink[] = [];
    let lastTrack = from;
    for (let coveredM = 0; coveredM < JOIN.reachM; coveredM += paths[lastTrack.index].length) {
      const unusedTracks = findContinuations(lastTrack).filter(({ index }) => !used.has(index));
      const next =
        unusedTracks.length > 1
          ? (unusedTracks.find(({ index }) => directionTracks.sameDirection.has(index)) ??
            unusedTracks.find((link) => !leadsToOppositeTrack(link, directionTracks)) ??
            unusedTracks[0])
          : unusedTracks[0];
      if (!next) break;
      chain.push(next);
      used.add(next.index);
      lastTrack = next;
    }
    return chain;
  }

  return function chainThrough(track: number, directionTracks: DirectionTracks): TrackLink[] {
    const used = new Set([track]);
    const before = followLine({ index: track, reverse: true }, directionTracks, used);
    const after = followLine({ index: track, reverse: false }, directionTracks, used);
    return [
      ...before.reverse().map(({ index, reverse }) => ({ index, reverse: !reverse })),
      { index: track, reverse: false },
      ...after,
    ];
  };
}
