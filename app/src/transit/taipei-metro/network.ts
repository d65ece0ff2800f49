/*
 * Turns the network's data into one scene object with tracks, stations, the airport's concourse
 * and, if given, the regional lines. The work is a generator that yields between parts, so a
 * caller can spread it over several frames. Paths come first, since guideways, stations and
 * overview lines are derived from them. Finished groups are then merged to fewer meshes. The
 * overview lines are added only after that, so that they can be shown and hidden on their own.
 */
import { Group, type Mesh, type Object3D } from 'three';
import { withoutPauses } from '../../scene/blocks/geometry/sliced-build';
import { createNetworkMaterials } from '../kit/network/materials';
import { orientMetroNetwork } from '../kit/network/orientation';
import { mergeStaticMeshesInSlices } from '../kit/network/still-batches';
import { buildOverviewLine } from '../kit/network/track-parts';
import { createNetworkBase, createXrayCopies } from '../kit/network/underground-view';
import { createTrackPath, simplifyTrack } from '../kit/track-path';
import { buildAirportConcourse } from './airport-concourse';
import { buildPortals } from './portals';
import { identityOf, SONGSHAN_AIRPORT, type TaipeiMetroData, WENHU } from './rail-data';
import { buildRegionalLinesInSlices } from './regional-lines';
import { buildGuidewayParts, buildWenhuStation, buildXrayGuideway } from './wenhu-line';

const NIGHT_GLOW = { glass: 0.8, platform: 0.5 };

/**
 * Platforms are more opaque than the rest, so that they stand out inside the transparent stations.
 */
const xrayOpacity = ({ name }: Mesh) => (name === 'platform' ? 0.55 : 0.23);

/** Returns the line of a track with an id such as "R-S". Undefined for northbound tracks. */
const lineOfSouthboundTrack = (id: string): string | undefined => (id === 'S' ? WENHU : /^(\w+)-S$/.exec(id)?.[1]);

/**
 * Builds the Wenhu line in detail. With the regional data, also adds Taipei's other lines. In the returned `stations`,
 * the positions are those of the built models.
 */
export const createTaipeiNetwork = withoutPauses(createTaipeiNetworkInSlices);
export type TaipeiNetwork = ReturnType<typeof createTaipeiNetwork>;

export function* createTaipeiNetworkInSlices(data: TaipeiMetroData) {
  const { tracks, stations: records, entrances: exits = [], portals = [], regional } = orientMetroNetwork(data);
  const base = createNetworkBase('Taipei metro');
  const { xrayStructure } = base;
  const guideways = new Group();
  const structure = new Group();
  const materials = createNetworkMaterials();
  const xrayCopies = createXrayCopies();
  const paths = new Map(tracks.map((track) => [track.id, createTrackPath(track)]));
  // The order is fixed as southbound, then northbound. A missing track is left out, which the
  // check for two tracks below relies on.
  const wenhuTracks = ['S', 'N'].flatMap((id) => paths.get(id) ?? []);
  const stationObjects = new Map<string, Object3D>();
  const pickables: Object3D[] = [];

  // The copy can be tapped like the original, so that underground parts can be selected in the
  // x-ray view.
  function addXrayCopy(original: Object3D): void {
    const copy = xrayCopies.copy(original, xrayOpacity);
    xrayStructure.add(copy);
    pickables.push(copy);
  }

  for (const path of wenhuTracks) {
    for (const part of buildGuidewayParts(path, materials)) yield guideways.add(part);
    yield xrayStructure.add(buildXrayGuideway(path));
  }
  for (const portal of buildPortals(portals, materials.concrete)) structure.add(portal);
  // Copies the records, because `position` is replaced below and the caller's data must keep their
  // values.
  const stations = records.map((record) => ({ ...record }));
  // A station gets a model only if both tracks exist and both pass it. Others stay in `stations`
  // with their recorded position.
  for (const station of stations.filter(
    ({ id }) => wenhuTracks.length === 2 && wenhuTracks.every((path) => id in path.stations),
  )) {
    const group = buildWenhuStation(station, wenhuTracks, materials);
    station.position = group.position.toArray();
    stationObjects.set(station.id, group);
    pickables.push(group);
    if (station.underground) addXrayCopy(group);
    yield structure.add(group);
  }

  const airportStation = stationObjects.get(SONGSHAN_AIRPORT);
  // Without a model of the airport's station there is nothing to attach the concourse to, and the
  // exits get no objects here.
  const concourse = airportStation && buildAirportConcourse(airportStation, exits, materials);
  if (concourse) {
    structure.add(concourse.group);
    pickables.push(...concourse.entrances.values());
    addXrayCopy(concourse.group);
  }
  // Receives the shared maps and list themselves, not copies, so that the regional lines can
  // connect to what is built so far.
  const regionalLines =
    regional && (yield* buildRegionalLinesInSlices(regional, { paths, stationObjects, pickables, materials }));
  if (regionalLines) xrayStructure.add(regionalLines.ghost);
  base.root.add(guideways, structure, ...(regionalLines ? [regionalLines.root] : []));
  // Set before merging and before the overview lines are added, so those lines are not affected.
  base.root.traverse((part) => Object.assign(part, { castShadow: false, receiveShadow: true }));
  // Merges one group at a time, because merging all concrete parts at once would be a long task.
  for (const group of [...base.root.children, xrayStructure]) yield* mergeStaticMeshesInSlices(group);

  const overviewLines = new Group();
  // Draws one simplified line per southbound track: "R-S" gives the line "R", while "N" and "R-N"
  // are skipped.
  for (const [id, path] of paths) {
    const line = lineOfSouthboundTrack(id);
    if (!line) continue; // one overview line for both directions
    const overviewLine = buildOverviewLine(createTrackPath({ points: simplifyTrack(path) }), identityOf(line).color);
    // Each line is visible in itself, and the group around it, hidden at first, is the only
    // switch.
    overviewLine.visible = true;
    overviewLines.add(overviewLine);
  }
  base.root.add(Object.assign(overviewLines, { visible: false }));

  function setNight(on: boolean): void {
    materials.glass.emissiveIntensity = on ? NIGHT_GLOW.glass : 0;
    materials.platform.emissiveIntensity = on ? NIGHT_GLOW.platform : 0;
    materials.lamp.visible = on;
    // Must follow the changes above, so that the x-ray copies take over the new state of their
    // originals.
    xrayCopies.syncMaterials();
    regionalLines?.regionalNight(on);
  }
  // Without a concourse, an empty map still lets the caller register exits that exist elsewhere in
  // the scene.
  const entrances = concourse?.entrances ?? new Map<string, Object3D>();
  return Object.assign(base, { paths, stations, stationObjects, entrances, pickables, overviewLines, setNight });
}
