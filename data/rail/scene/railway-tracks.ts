import type { Polyline } from '../../../app/src/core/plan';
import type { MappedTrack } from './mapped-rail';

export type RailwayTrack = { system: 'TRA' | 'THSR'; level: MappedTrack['level']; points: Polyline };

const endsOf = ({ points }: RailwayTrack): string[] => [String(points[0]), String(points[points.length - 1])];

/** Trains go on from one track to the next only where both end, so a track is cut where another branches off. */
export function splitAtJunctions(tracks: readonly RailwayTrack[]): RailwayTrack[] {
  const ends = new Set(tracks.flatMap(endsOf));
  return tracks.flatMap((track) => {
    const last = track.points.length - 1;
    const cuts = track.points.flatMap((point, index) =>
      !index || index === last || ends.has(String(point)) ? [index] : [],
    );
    return cuts.slice(1).map((to, index) => ({ ...track, points: track.points.slice(cuts[index], to + 1) }));
  });
}

/** Makes one track of two alike that meet where no third does: a platform can be only as long as its track. */
export function joinTracks(tracks: readonly RailwayTrack[]): RailwayTrack[] {
  const joined = new Set(tracks);
  for (const end of new Set(tracks.flatMap(endsOf))) {
    const meeting = [...joined].filter((track) => endsOf(track).includes(end));
    const [first, second] = meeting;
    if (meeting.length !== 2 || first.system !== second.system || first.level !== second.level) continue;
    const towards = endsOf(first)[1] === end ? first.points : first.points.toReversed();
    const onwards = endsOf(second)[0] === end ? second.points : second.points.toReversed();
    joined.delete(first);
    joined.delete(second);
    joined.add({ ...first, points: [...towards, ...onwards.slice(1)] });
  }
  return [...joined];
}
