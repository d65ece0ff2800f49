import { boundsOf, boundsRing, type PlanPoint, type Polyline } from '../../app/src/core/plan';
import { DEFAULT_ROAD_WIDTH_M } from '../../app/src/scene/blocks/roads/surfaces';
import { buildViaduct, FIRST_SIDING_PIER_M, PIER_SPACING_M } from '../../app/src/transit/kit/network/track-parts';
import { createTrackPath } from '../../app/src/transit/kit/track-path';
import { taoyuanRoads } from '../airports/taoyuan/roads';
import { once } from '../lib/once';
import { addMetroPiers, createPierFinder } from '../rail/scene/pier-places';
import { taoyuanMetroNetwork } from '../rail/scene/taoyuan';
import { HALF_CARRIAGEWAY_M } from './street-courses';
import { HALF_PIER_M } from './taoyuan-metro';
import { taoyuanSurroundingRoads } from './taoyuan-roads';

// piers that begin below this height stand on the street; the caps on top of them begin higher
const MAX_FOOT_HEIGHT_M = 1.5;

/**
 * Returns the airport metro with the positions of its piers. These are chosen after the roads have been moved aside for
 * the metro, so that they stand beside the roads as drawn.
 */
export const taoyuanMetroOnPiers = once(() => {
  const network = taoyuanMetroNetwork();
  const roads = [...taoyuanRoads(), ...taoyuanSurroundingRoads()]
    .filter(({ tunnel }) => !tunnel)
    .map(({ points, width = DEFAULT_ROAD_WIDTH_M }) => ({ points, width }));
  const findPiers = createPierFinder(roads, HALF_CARRIAGEWAY_M);
  return {
    ...network,
    tracks: addMetroPiers(findPiers, network.tracks, PIER_SPACING_M),
    stations: network.stations.map(({ auxiliary_tracks: sidings, ...station }) => ({
      ...station,
      ...(sidings && { auxiliary_tracks: addMetroPiers(findPiers, sidings, PIER_SPACING_M, FIRST_SIDING_PIER_M) }),
    })),
  };
});

const groundHeightAt = () => 0;

/** Returns the outlines of the metro viaduct's piers at street level. */
export const taoyuanMetroPierOutlines = (): { points: Polyline }[] =>
  taoyuanMetroOnPiers()
    .tracks.flatMap((track) => buildViaduct(createTrackPath(track), groundHeightAt).supports)
    .filter(({ size: [, height], position: [, y] }) => y - height / 2 < MAX_FOOT_HEIGHT_M)
    .map(({ position: [x, , z] }) => {
      const foot: PlanPoint = [x, z];
      return { points: boundsRing(boundsOf([foot], HALF_PIER_M)) };
    });
