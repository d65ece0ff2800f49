/*
 * Builds the metro network: a detailed section near the airport and, if the data has them, the
 * city's whole lines. The timetable leads to the alignments, these give the section its tracks,
 * and the airport concourse is added to the result before its meshes are merged. The regional
 * lines come last and share the station objects and pickables of the detailed part. The returned
 * object wraps the visibility, x-ray and night switches so that both parts change together.
 */
import type { Object3D } from 'three';
import { rangeInclusive } from '../../core/plan';
import { withoutPauses } from '../../scene/blocks/geometry/sliced-build';
import type { GroundHeight } from '../../scene/contracts/scene-model';
import { buildMetroNetworkInSlices } from '../kit/network/metro-network';
import type { PlatformLayout } from '../kit/network/platform-layout';
import { mergeStaticMeshesInSlices } from '../kit/network/still-batches';
import type { MetroTrack, RunningDirection } from '../kit/network-data';
import { createTrackPath, nearestTrackPoint } from '../kit/track-path';
import { buildAirportConcourse } from './airport-concourse';
import { buildKaohsiungAlignmentsInSlices, type KaohsiungAlignment, offsetTrackSampler, STEP_M } from './alignments';
import { type KaohsiungLine, type KaohsiungMetroData, type KaohsiungStation, TRACK_OFFSET_M } from './rail-data';
import { buildKaohsiungRegionalRail, SECTION_OVERRUN_M } from './regional-rail';
import { readKaohsiungTimetable } from './timetable';

type KaohsiungNetworkOptions = { roadObjects?: Object3D[]; terrainHeight?: GroundHeight };

export const WHOLE_NETWORK_NAME = '高雄捷運紅線／橘線／環狀輕軌';

/**
 * Builds the tracks and stations near the airport in detail. If `data.regional` has the city's railways, also adds all
 * three lines.
 */
export const buildKaohsiungMetroNetwork = withoutPauses(buildKaohsiungMetroNetworkInSlices);
/**
 * Taken from the version without pauses, because that one returns the network itself and not a
 * generator.
 */
export type KaohsiungMetroNetwork = ReturnType<typeof buildKaohsiungMetroNetwork>;

export function* buildKaohsiungMetroNetworkInSlices(
  data: KaohsiungMetroData,
  { roadObjects = [], terrainHeight = () => 0 }: KaohsiungNetworkOptions = {},
) {
  const airportStation = data.stations.find(({ id }) => id === 'R4');
  const { tracks = [] } = data;
  // Missing station R4 also ends here, since its `depth_status` is then undefined. The code below
  // can therefore rely on `airportStation`.
  if (data.meta?.airport !== 'RCKH' || airportStation?.depth_status !== 'not-surveyed')
    throw new Error('KHH metro geometry required');
  const timetable = readKaohsiungTimetable(data.timetable);
  // Without a timetable there are no alignments, and the section then uses the tracks of the data
  // as they are.
  const alignments = timetable && (yield* buildKaohsiungAlignmentsInSlices(timetable, data, terrainHeight));
  // Regional data lists stations of the whole city, so the section keeps those that its first
  // track serves. This needs at least one track in the data.
  const stations = data.regional ? data.stations.filter(({ id }) => id in tracks[0].stations) : data.stations;
  const section = alignments ? buildAirportSectionTracks(alignments.R, stations) : { stations, tracks };
  const built = yield* buildMetroNetworkInSlices(section, () => 0, {
    name: 'Kaohsiung MRT · R3–R4A · estimated depths',
    batched: false,
  });
  // These functions must be taken out before `built` is changed below. The new methods of the same
  // name call them, and reading them from `built` later would make each method call itself without
  // end.
  const { structure, xrayStructure, stationObjects, pickables, setVisible, setXray, setNight } = built;

  const { group, xrayCopy, entrances } = buildAirportConcourse(
    stationObjects.get('R4')!,
    airportStation.structure,
    data.entrances,
    roadObjects,
  );
  structure.add(group);
  xrayStructure.add(xrayCopy);
  pickables.push(...entrances.values());
  // Runs after the concourse has been added to both groups, so that its meshes are merged along
  // with the rest.
  for (const part of [structure, xrayStructure]) {
    part.traverse(clearPlatformNumbers);
    yield* mergeStaticMeshesInSlices(part);
  }

  const regional = yield* buildKaohsiungRegionalRail(Object.assign(built, { alignments }), data, terrainHeight);
  if (regional) {
    built.root.name = WHOLE_NETWORK_NAME;
    // A regional station replaces an object of the same id, so later lookups get the regional one.
    for (const [id, object] of regional.stationObjects) stationObjects.set(id, object);
    pickables.push(...regional.pickables);
  }
  // Changes `built` itself and returns it, so the functions kept from above still belong to the
  // same network.
  return Object.assign(built, {
    timetable,
    alignments,
    entrances,
    // Without regional lines each line counts as visible, and switching one has no effect.
    lineVisible: (line: KaohsiungLine) => regional?.lineVisible(line) ?? true,
    setLineVisible: (line: KaohsiungLine, on: boolean) => regional?.setLineVisible(line, on),
    /** Shows or hides the simplified lines, which replace the tracks in views from high above. */
    setOverviewVisible: (on: boolean) => regional?.setOverviewVisible(on),
    // The regional part is synchronised after the detailed part has switched. The order is the
    // same in `setXray`.
    setVisible(on: boolean): void {
      setVisible(on);
      regional?.syncVisibility();
    },
    setXray(on: boolean): void {
      setXray(on);
      regional?.syncVisibility();
    },
    setNight(on: boolean): void {
      setNight(on);
      regional?.night(on);
    },
  });
}

/**
 * Returns the red line's section near the airport. The timetable's trains need tracks that are measured southwards,
 * from R4A to R3. The red line's data is measured northwards, so it is reversed here.
 */
function buildAirportSectionTracks(redLine: KaohsiungAlignment, stations: readonly KaohsiungStation[]) {
  const lineDistance = (id: string) => redLine.anchors.find(({ station }) => station === id)!.source;
  // On a line of 30,000 m, a station at 7,000 m from the southern end is at 23,000 m when measured
  // southwards.
  const reversedDistance = (id: string) => redLine.length - lineDistance(id);
  // R4A lies further north than R3, so its reversed distance is the smaller one and starts the
  // section. Both ends run on past their station by the overrun.
  const start = reversedDistance('R4A') - SECTION_OVERRUN_M;
  const end = reversedDistance('R3') + SECTION_OVERRUN_M;

  function buildTrack(id: RunningDirection, offsetFromCentreLine: number): MetroTrack {
    const isReversed = true;
    const reversedTrack = offsetTrackSampler(redLine, isReversed, offsetFromCentreLine);
    // The range stops 0.01 m before the end, and the exact end is then added, so the last point
    // isn't there twice.
    const distances = [...rangeInclusive(start, end - 0.01, STEP_M), end];
    const points = distances.map((distance) => reversedTrack.sample(distance));
    const path = createTrackPath({ points });
    // Distances are measured anew on this path, since it begins at the section's start and is
    // offset from the centre line.
    const stops = stations.map((station) => {
      const { at, point } = nearestTrackPoint(path, station.position);
      return [station.id, { distance: at, position: point }] as const;
    });
    return { id, points, visible_range: [0, path.length], stations: Object.fromEntries(stops) };
  }
  // The tracks lie on opposite sides of the centre line, but both are measured southwards,
  // including `N`. The stations stay on the centre line and use its own distance, which is not
  // reversed.
  return {
    tracks: [buildTrack('S', TRACK_OFFSET_M.R), buildTrack('N', -TRACK_OFFSET_M.R)],
    stations: stations.map((station) => ({ ...station, position: redLine.sample(lineDistance(station.id)) })),
  };
}

/** Removes the assumed platform numbers, because the real ones are unknown. */
function clearPlatformNumbers({ userData }: Object3D): void {
  const platformNumbers: unknown[] = userData['platformNumbers'] ?? [];
  // Emptied in place, so the array keeps its length and anything that refers to it sees the
  // change. Objects without platform data pass through unchanged.
  platformNumbers.fill(null);
  const { tracks = [], platforms = [] }: Partial<PlatformLayout> = userData['platformLayout'] ?? {};
  const platformEdges = platforms.flatMap(({ edges }) => edges);
  for (const numbered of [...tracks, ...platformEdges]) Object.assign(numbered, { number: null });
}
