import { DoubleSide, type Material, Mesh, MeshStandardMaterial, type Object3D } from 'three';
import { extrudeOutline } from '../../scene/blocks/geometry/extrude-outline';
import { matte, type NetworkMaterials, RAIL_OFFSET_M, translucent } from '../kit/network/materials';
import { markPlainColour } from '../kit/network/still-batches';
import {
  createPierInstances,
  namedBox,
  namedGroup,
  namedMesh,
  type PierPart,
  railMesh,
} from '../kit/network/track-parts';
import { buildTrackRibbon } from '../kit/network/track-ribbon';
import { XRAY_ORDER } from '../kit/network/underground-view';
import type { MetroTrack, TrackPoint } from '../kit/network-data';
import { createTrackPath, lerpPoint, nearestTrackPoint, type TrackPath, trackYaw } from '../kit/track-path';
import { AIRPORT_LINE, type TaipeiRegionalRail, type TaipeiStation, TERMINUS_ID, WENHU } from './rail-data';
import { buildPiersUnder, DECK_BEAM_M, ELEVATED_FROM_M } from './wenhu-line';

type Paths = Map<string, TrackPath<MetroTrack>>;
type RegionalSite = {
  paths: Paths;
  stationObjects: Map<string, Object3D>;
  pickables: Object3D[];
  materials: NetworkMaterials;
};

// The commuter trains of the airport line have tracks of their own near its terminus A1. Farther than `beyondTerminusM`
// metres from A1, they share the main tracks, which are drawn already.
const COMMUTER_TRACKS = { prefix: 'A-C-', beyondTerminusM: 340 };
const PLATFORM_M: Record<string, number> = { [WENHU]: 65, [AIRPORT_LINE]: 160 };
const DEFAULT_PLATFORM_M = 145;
const ISLAND_FROM_M = 7; // minimum distance between the tracks for an island platform
// Part of the distance between two tracks that an island platform cannot fill: half a train and a gap on each side
const TRAIN_AND_EDGE_M = 3.4;
const ISLAND = { length: 160, width: 7.8, stepM: 2 };
const PIER_CAP_BELOW_M = 0.7;
const MIN_VISIBLE_Y = -8; // anything below is visible only in the underground view
const NIGHT_GLOW = 0.16;

/**
 * Builds the airport line near its terminus A1, and Taipei's metro lines except the Wenhu line. Adds their paths,
 * stations and pickable objects to the given collections.
 */
export function* buildRegionalLinesInSlices(
  { tracks, stations, buildings }: TaipeiRegionalRail,
  { paths, stationObjects, pickables, materials }: RegionalSite,
) {
  const root = namedGroup('Taipei regional rail');
  const xrayRoot = namedGroup('Taipei regional underground infrastructure');
  const concrete = new MeshStandardMaterial({
    color: 0xbfc6c4,
    roughness: 0.85,
    emissive: 0xffddaa,
    emissiveIntensity: 0,
    side: DoubleSide,
  });
  const xray = markPlainColour(translucent(0x7fd0dc, 0.25));
  const piers: PierPart[] = [];

  function addTrack(path: TrackPath<MetroTrack>): void {
    const [from, to] = path.visible_range ?? [0, path.length];
    const isCommuterTrack = path.id.startsWith(COMMUTER_TRACKS.prefix);
    const endOfCommuterTracks = (path.anchor(TERMINUS_ID) ?? 0) + COMMUTER_TRACKS.beyondTerminusM;
    const end = isCommuterTrack ? Math.min(to, endOfCommuterTracks) : to;
    const drawnPath: TrackPath = { ...path, visible_range: [from, end] };
    function buildRibbon({ width = 0, offset = 0, lift = 0, beamDepth = 0, minY = -Infinity, maxY = Infinity }) {
      return buildTrackRibbon(drawnPath, width, offset, lift, undefined, beamDepth, (distance) => {
        const [, y] = drawnPath.sample(distance);
        return y > minY && y < maxY;
      });
    }
    const bed = buildRibbon({ width: 3.5, minY: MIN_VISIBLE_Y });
    const rails = [-1, 1].map((side) =>
      buildRibbon({ width: 0.09, offset: side * RAIL_OFFSET_M, lift: 0.09, minY: MIN_VISIBLE_Y }),
    );
    const deck = buildRibbon({ width: 3.9, lift: -0.4, beamDepth: DECK_BEAM_M, minY: ELEVATED_FROM_M });
    const undergroundTrack = buildRibbon({ width: 3.8, lift: 0.1, maxY: 0 });
    root.add(
      namedMesh('Mapped Taipei neutral rail beds', bed, materials.bed),
      ...rails.map((rail) => railMesh('Taipei running rails', rail, materials.rail)),
      namedMesh('Taipei elevated rail decks', deck, materials.concrete),
    );
    piers.push(...buildPiersUnder(drawnPath, PIER_CAP_BELOW_M));
    xrayRoot.add(namedMesh('Taipei underground rail xray', undergroundTrack, xray, XRAY_ORDER.track));
  }

  function addStationPart(group: Object3D, isUnderground: boolean): void {
    root.add(group);
    pickables.push(group);
    if (!isUnderground) return;
    const copy = group.clone();
    copy.traverse((part) => {
      if (!(part instanceof Mesh)) return;
      const { hasOwnXrayColour } = part.userData;
      part.material = hasOwnXrayColour ? markPlainColour(translucent(part.material.color, 0.9)) : xray;
      part.renderOrder = XRAY_ORDER.station;
    });
    xrayRoot.add(copy);
    pickables.push(copy);
  }

  for (const track of tracks) {
    paths.set(track.id, createTrackPath(track));
    yield addTrack(paths.get(track.id)!);
  }
  root.add(createPierInstances(piers, materials.concrete));
  for (const station of stations.filter(({ id }) => !stationObjects.has(id))) {
    const group = buildStation(station, paths, concrete);
    stationObjects.set(station.id, group);
    yield addStationPart(group, station.underground === true);
  }
  for (const { name, points } of buildings.filter(({ underground }) => underground)) {
    const hall = new Mesh(extrudeOutline(points, 8, -16), concrete);
    addStationPart(namedGroup(name, { metroStation: TERMINUS_ID }).add(hall), true);
  }

  function regionalNight(on: boolean): void {
    concrete.emissiveIntensity = on ? NIGHT_GLOW : 0;
  }
  return { root, ghost: xrayRoot, regionalNight };
}

function buildStation(station: TaipeiStation, paths: Paths, concrete: Material): Object3D {
  const { id, name, line = WENHU, underground } = station;
  const { southboundPoint, northbound, yaw } = findTrackPointsAtStation(station, paths);
  const length = PLATFORM_M[line] ?? DEFAULT_PLATFORM_M;
  const group = namedGroup(`${id} ${name}`, {
    metroStation: id,
    line,
    accuracy: 'OSM horizontal position; platform and depth illustrative',
  });
  if (station.platform_services) {
    addTwinIslands(group, station, paths, concrete);
    const [x, y, z] = southboundPoint;
    return group.add(namedBox('A1雙島式月台層頂板', [length, 0.25, 45], [x, y + 4.7, z], concrete, yaw));
  }
  // If the tracks are far enough apart, one island platform lies between them. Otherwise each track has a side
  // platform.
  const hasIsland = northbound !== undefined && northbound.distance > ISLAND_FROM_M;
  const [x, y, z] = hasIsland ? lerpPoint(southboundPoint, northbound.point, 0.5) : southboundPoint;
  const platformWidth = hasIsland ? northbound.distance - TRAIN_AND_EDGE_M : 2.6;
  const platformZs = hasIsland ? [0] : [-5.1, 5.1];
  group.position.set(x, y, z);
  group.rotation.y = yaw;
  for (const platformZ of platformZs)
    group.add(namedBox('platform', [length, 0.45, platformWidth], [0, 0.2, platformZ], concrete));
  group.add(namedBox('station-roof', [length, 0.25, 15], [0, 4.7, 0], concrete));
  if (underground) return group;
  const alongStation = [-1, 0, 1];
  for (const third of alongStation)
    group.add(namedBox('station-support', [1, y, 1], [(third * length) / 3, -y / 2, 0], concrete));
  for (const third of alongStation) {
    for (const platformZ of platformZs)
      group.add(namedBox('roof-post', [0.35, 4.4, 0.35], [(third * length) / 2.4, 2.5, platformZ], concrete));
  }
  return group;
}

/**
 * Returns the point on the southbound track at which trains stop, the direction of the track, and the nearest point of
 * the northbound track if trains stop there, too.
 */
function findTrackPointsAtStation({ id, line = WENHU, position }: TaipeiStation, paths: Paths) {
  const southboundPath = paths.get(`${line}-S`);
  const northboundPath = paths.get(`${line}-N`);
  const distance = southboundPath?.stations[id]?.distance;
  const southboundPoint = southboundPath && distance !== undefined ? southboundPath.sample(distance) : position;
  const stopsNorthbound = northboundPath !== undefined && id in northboundPath.stations;
  return {
    southboundPoint,
    yaw: southboundPath ? trackYaw(southboundPath, distance ?? 0, 10) : 0,
    northbound: stopsNorthbound ? nearestTrackPoint(northboundPath, southboundPoint) : undefined,
  };
}

/**
 * Adds the two island platforms of station A1. Unlike other platforms, they are built in scene coordinates, because
 * they follow their curved tracks.
 */
function addTwinIslands(
  group: Object3D,
  { platform_services = [], platform_source }: TaipeiStation,
  paths: Paths,
  concrete: Material,
): void {
  let platformCount = 0;
  for (const { name, service, tracks } of platform_services) {
    const [first, second] = tracks.map((id) => paths.get(id));
    if (!first || !second) continue;
    const points = Array.from({ length: ISLAND.length / ISLAND.stepM + 1 }, (_, k): TrackPoint => {
      const [a, b] = [first, second].map((path) =>
        path.sample((path.anchor(TERMINUS_ID) ?? 0) - ISLAND.length / 2 + ISLAND.stepM * k),
      );
      return lerpPoint(a, b, 0.5);
    });
    const middle = createTrackPath({ points });
    const platform = namedMesh(name, buildTrackRibbon(middle, ISLAND.width, 0, 0.45), concrete);
    // The platform is visible only in the underground view. There it stands out from the roof slab by its own colour.
    const size = { platformWidth: ISLAND.width, platformLength: ISLAND.length };
    platform.userData = { service, tracks, ...size, hasOwnXrayColour: true };
    const paint = matte(service === 'express' ? 0x854795 : 0x2686b6);
    const lines = [-3.65, 3.65].map((offset) =>
      namedMesh(`${name}安全線`, buildTrackRibbon(middle, 0.18, offset, 0.465), paint),
    );
    for (const line of lines) line.userData['hasOwnXrayColour'] = true;
    group.add(platform, ...lines);
    platformCount++;
  }
  Object.assign(group.userData, {
    platformLayout: 'service-twin-island',
    platformCount,
    platformSource: platform_source,
    accuracy: 'Two service islands/four tracks from Taipei DORT; dimensions and depth illustrative',
  });
}
