import type { PlanPoint } from '../../../core/plan';
import type { TrackPoint } from '../../kit/network-data';
import { headingOf, type RailPath } from './paths';

/**
 * One track of a chain, which is a line of joined tracks. `reverse` means that trains run from its last point to its
 * first.
 */
export type TrackLink = { index: number; reverse: boolean };
/**
 * Indices of the tracks in stations, split by whether trains run on them in the direction of the chain that is being
 * built, or in the opposite direction.
 */
export type StationTracks = { sameDirection: ReadonlySet<number>; oppositeDirection: ReadonlySet<number> };

/** `inwards` is the direction from the end into the track. */
type TrackEnd = { point: TrackPoint; inwards: PlanPoint };

/** The straightness of a joint is the cosine of its angle: 1 if the track goes straight on. */
const JOIN = { headingM: 8, minStraightness: 0.45, maxSearchM: 16_000 };

export const dot = (a: PlanPoint, b: PlanPoint) => a[0] * b[0] + a[1] * b[1];

/** Returns a function that lists a track together with the tracks before and after it, in the order of travel. */
export function createTrackChains(paths: readonly RailPath[]) {
  const trackEnds = paths.map((path): { first: TrackEnd; last: TrackEnd } => ({
    first: { point: path.points[0], inwards: headingOf(path, 0, JOIN.headingM) },
    last: { point: path.points.at(-1)!, inwards: headingOf(path, path.length, path.length - JOIN.headingM) },
  }));

  /** Returns the tracks that continue from the end of a track, the straightest first. */
  function findContinuations(link: TrackLink): TrackLink[] {
    const exit = link.reverse ? trackEnds[link.index].first : trackEnds[link.index].last;
    const continuations: (TrackLink & { straightness: number })[] = [];
    function addIfJoined(index: number, entry: TrackEnd, reverse: boolean): void {
      const isSamePoint = entry.point[0] === exit.point[0] && entry.point[2] === exit.point[2];
      const straightness = -dot(exit.inwards, entry.inwards);
      if (isSamePoint && straightness > JOIN.minStraightness) continuations.push({ index, reverse, straightness });
    }
    for (const [index, { first, last }] of trackEnds.entries()) {
      if (index === link.index || paths[index].system !== paths[link.index].system) continue;
      addIfJoined(index, first, false);
      addIfJoined(index, last, true);
    }
    return continuations.sort((a, b) => b.straightness - a.straightness);
  }

  /** Whether a track leads to the track that trains of the opposite direction use at the next station. */
  function leadsToOppositeTrack(first: TrackLink, { sameDirection, oppositeDirection }: StationTracks): boolean {
    let track: TrackLink | undefined = first;
    let coveredM = 0;
    while (track && coveredM < JOIN.maxSearchM) {
      if (sameDirection.has(track.index)) return false;
      if (oppositeDirection.has(track.index)) return true;
      coveredM += paths[track.index].length;
      const continuations = findContinuations(track);
      const stationTrack = continuations.find(({ index }) => sameDirection.has(index) || oppositeDirection.has(index));
      track = stationTrack ?? continuations[0];
    }
    return false;
  }

  /** Chooses the track that trains take at a switch. `tracks` lists the possible ones, the straightest first. */
  function chooseTrack(tracks: readonly TrackLink[], stationTracks: StationTracks): TrackLink | undefined {
    if (tracks.length <= 1) return tracks[0];
    return (
      tracks.find(({ index }) => stationTracks.sameDirection.has(index)) ??
      tracks.find((track) => !leadsToOppositeTrack(track, stationTracks)) ??
      tracks[0]
    );
  }

  /** Lists the tracks that follow a track. */
  function followLine(from: TrackLink, stationTracks: StationTracks, used: Set<number>): TrackLink[] {
    const chain: TrackLink[] = [];
    let lastLink = from;
    for (let coveredM = 0; coveredM < JOIN.maxSearchM; coveredM += paths[lastLink.index].length) {
      const unusedTracks = findContinuations(lastLink).filter(({ index }) => !used.has(index));
      const next = chooseTrack(unusedTracks, stationTracks);
      if (!next) break;
      chain.push(next);
      used.add(next.index);
      lastLink = next;
    }
    return chain;
  }

  return function chainThrough(track: number, stationTracks: StationTracks): TrackLink[] {
    const used = new Set([track]);
    const before = followLine({ index: track, reverse: true }, stationTracks, used);
    const after = followLine({ index: track, reverse: false }, stationTracks, used);
    return [
      ...before.reverse().map(({ index, reverse }) => ({ index, reverse: !reverse })),
      { index: track, reverse: false },
      ...after,
    ];
  };
}
