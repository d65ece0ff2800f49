import type { Polyline } from '../../../app/src/core/plan';
import type { MappedTrack } from './mapped-rail';

export type RailwayTrack = { system: 'TRA' | 'THSR'; level: MappedTrack['level']; points: Polyline };

const endsOf = ({ points }: RailwayTrack): string[] => [String(points[0]), String(points[points.length - 1])];

/** Splits tracks where another one branches off, because the scene's trains change tracks only at end points. */
export function splitAtJunctions(tracks: readonly RailwayTrack[]): RailwayTrack[] {
  const ends = new Set(tracks.flatMap(endsOf));
  return tracks.flatMap((track) => {
    const last = track.points.length - 1;
    const cutIndices = track.points.flatMap((point, index) =>
      !index || index === last || ends.has(String(point)) ? [index] : [],
    );
    return cutIndices
      .slice(1)
      .map((to, index) => ({ ...track, points: track.points.slice(cutIndices[index], to + 1) }));
  });
}

/**
 * Joins tracks of the same railway and level where exactly two meet. In the scene, a platform cannot be longer than its
 * track, so a track that is mapped in short pieces would shorten the platforms beside it.
 */
export function joinTracks(tracks: readonly RailwayTrack[]): RailwayTrack[] {
  const joined = new Set(tracks);
  for (const end of new Set(tracks.flatMap(endsOf))) {
    const tracksAtEnd = [...joined].filter((track) => endsOf(track).includes(end));
    const [first, second] = tracksAtEnd;
    if (tracksAtEnd.length !== 2 || first.system !== second.system || first.level !== second.level) continue;
    const intoJoint = endsOf(first)[1] === end ? first.points : first.points.toReversed();
    const outOfJoint = endsOf(second)[0] === end ? second.points : second.points.toReversed();
    joined.delete(first);
    joined.delete(second);
    joined.add({ ...first, points: [...intoJoint, ...outOfJoint.slice(1)] });
  }
  return [...joined];
}
