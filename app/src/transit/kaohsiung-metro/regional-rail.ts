/*
 * Builds the three.js objects of the red, orange and light-rail lines: track beds, rails, tunnels,
 * viaducts, stations and a simplified view for great distances. The main function is a generator
 * that yields between pieces, so its caller can spread the work out. For each line it obtains the
 * track sections, from the alignments or else from the map data, then draws them and places the
 * stations on them. Solid parts and their see-through counterparts are collected in separate
 * groups, which are merged and joined to the network at the end. The functions it returns then
 * switch these groups through the shared `visibleLines`.
 */
import {
  BufferGeometry,
  DoubleSide,
  type Material,
  type Mesh,
  MeshStandardMaterial,
  type Object3D,
  Points,
  PointsMaterial,
  Vector3,
} from 'three';
import { rangeInclusive } from '../../core/plan';
import type { SlicedBuild } from '../../scene/blocks/geometry/sliced-build';
import type { GroundHeight } from '../../scene/contracts/scene-model';
import { railIdentity } from '../kit/cards/identity';
import { matte, RAIL_OFFSET_M, translucent } from '../kit/network/materials';
import type { BuiltMetroNetwork } from '../kit/network/metro-network';
import { markPlainColour, mergeStaticMeshesInSlices } from '../kit/network/still-batches';
import {
  buildOverviewLine,
  buildPierParts,
  createPierInstances,
  namedBox,
  namedGroup,
  namedMesh,
  type PierPart,
  railMesh,
} from '../kit/network/track-parts';
import { buildTrackRibbon } from '../kit/network/track-ribbon';
import { XRAY_ORDER } from '../kit/network/underground-view';
import type { TrackPoint } from '../kit/network-data';
import { createTrackPath, nearestTrackPoint, simplifyTrack, type TrackPath, trackYaw } from '../kit/track-path';
import type { KaohsiungAlignment, KaohsiungAlignments } from './alignments';
import {
  INTERCHANGE,
  KAOHSIUNG_LINES,
  type KaohsiungLine,
  type KaohsiungMetroData,
  type KaohsiungRegionalRecord,
  type KaohsiungStation,
  kaohsiungLineNames,
  TRACK_OFFSET_M,
} from './rail-data';

/** How far the detailed section near the airport extends beyond its first and last station. */
export const SECTION_OVERRUN_M = 180;

/** A part of a line. Each value in `trackOffsets` is the distance of a track to the right of `path`. */
type LineSection = { path: TrackPath; trackOffsets: number[]; underground: boolean; bridge: boolean };

const VIADUCT = { minHeightM: 2, deckBelowTrackM: 0.35, beamM: 0.5, rampM: 90, usualHeightM: 5, supportEveryM: 35 };
const NIGHT_GLOW = 0.18;
const TRAM_PLATFORM_Z = 4.15; // keeps the platform's edge and canopy clear of a tram on the track
const STATION_DOT_PX = 6;

/**
 * Turns a CSS colour into a number by way of a hex literal: "#ff8000" becomes "0xff8000", which is
 * 16744448.
 */
const lineColour = (line: KaohsiungLine) => Number(railIdentity('kaohsiung', line).color.replace('#', '0x'));

/**
 * Builds the lines and stations outside the detailed section near the airport. Returns null if `regional`, the data of
 * the city's railways, is missing.
 */
export function* buildKaohsiungRegionalRail(
  network: BuiltMetroNetwork & { alignments: KaohsiungAlignments | null },
  { regional, stations }: KaohsiungMetroData,
  terrainHeight: GroundHeight,
) {
  if (!regional) return null;
  const root = namedGroup('Kaohsiung regional red-orange-light-rail');
  const xrayRoot = namedGroup('Regional underground rail xray');
  // All stations share this material, so `night` can light their platforms by changing one value.
  const platform = new MeshStandardMaterial({
    color: 0xc9d3cf,
    roughness: 0.85,
    emissive: 0xffdda9,
    emissiveIntensity: 0,
  });
  const stationObjects = new Map<string, Object3D>();
  const pickables: Object3D[] = [];
  const visibleLines = { R: true, O: true, C: true };
  const createLayer = (name: string) => ({ solid: namedGroup(name), xray: namedGroup(`${name}地下透視`) });
  // The interchange has a layer of its own because it serves two lines. In the red layer it would
  // vanish with the red line, even while the orange one is shown.
  const interchange = createLayer(INTERCHANGE.id);
  const layers = {
    R: createLayer(kaohsiungLineNames.R),
    O: createLayer(kaohsiungLineNames.O),
    C: createLayer(kaohsiungLineNames.C),
  };
  const overviews: Object3D[] = [];

  function addStation(station: KaohsiungStation, line: KaohsiungLine, paths: TrackPath[]): void {
    const { solid, xray } = station.id === INTERCHANGE.id ? interchange : layers[line];
    const group = buildStation(station, line, platform);
    placeAtTrack(group, station.position, paths);
    solid.add(group);
    stationObjects.set(station.id, group);
    pickables.push(group);
    if (!station.underground) return;
    // The copy is made after `placeAtTrack`, because cloning takes over the position and rotation
    // the group has at that moment. Both groups can be picked.
    const copy = createXrayCopy(group);
    xray.add(copy);
    pickables.push(copy);
  }

  /** Moves a station onto the nearest track, and turns it in the track's direction. */
  function placeAtTrack(group: Object3D, mappedPosition: TrackPoint, paths: readonly TrackPath[]): void {
    group.position.fromArray(mappedPosition);
    // Without a track the station stays at its mapped position and is not turned.
    if (paths.length === 0) return;
    // Finds the nearest point on each path and keeps the closest. With paths 40 m and 3 m away,
    // the station goes to the second.
    const [{ path, at: distanceAlong, point }] = paths
      .map((candidate) => ({ path: candidate, ...nearestTrackPoint(candidate, mappedPosition) }))
      .sort((a, b) => a.distance - b.distance);
    // Tracks from the map lead through the mapped position, so only the station's height changes. Tracks from the
    // timetable file run a little beside it, so the station is moved onto them.
    const areTracksFromMap = network.alignments === null;
    if (areTracksFromMap) group.position.setY(point[1]);
    else group.position.fromArray(point);
    group.rotation.y = trackYaw(path, distanceAlong);
  }

  for (const line of KAOHSIUNG_LINES) {
    const alignment = network.alignments?.[line];
    const sections = alignment
      ? [createSectionFromTimetable(alignment)]
      : createSectionsFromMap(regional, line, terrainHeight);
    yield* addTracks(layers[line], line, sections, terrainHeight);
    // This is the whole alignment, not the shortened section drawn above, so the overview of the
    // red line also covers the part near the airport.
    const paths = alignment ? [alignment.physical] : sections.map(({ path }) => path);
    const lineStations = stations.filter((station) => station.line === line);
    for (const station of lineStations) {
      // Skips stations that the network has already built, and entries that are only a second
      // code. Both still get a dot in the overview, which receives the unfiltered list.
      if (!network.stationObjects.has(station.id) && !station.label_alias_for) yield addStation(station, line, paths);
    }
    overviews.push(buildLineOverview(line, paths, lineStations, terrainHeight));
    // The overview lies inside the line's layer, so it shows only if the line is switched on as
    // well.
    layers[line].solid.add(overviews[overviews.length - 1]);
  }
  // A second code points to the object of the station itself, so O5 leads to the group of R10.
  // This has to wait until the loop above has built the stations.
  for (const { id, label_alias_for: target } of stations)
    if (target) stationObjects.set(id, stationObjects.get(target)!);
  // Merging comes last, when no more parts are added to the layers.
  for (const { solid, xray } of [interchange, ...Object.values(layers)]) {
    solid.traverse((part) => Object.assign(part, { receiveShadow: true }));
    root.add(solid);
    xrayRoot.add(xray);
    for (const group of [solid, xray]) yield* mergeStaticMeshesInSlices(group);
  }
  // The groups join the network only now, so a half-built line doesn't appear in the scene while
  // the generator is paused.
  network.root.add(root);
  network.overlay.add(xrayRoot);

  // Copies the switches to the groups. It reads `network.visible` and `network.xray` but doesn't
  // watch them, so it must run again after either changes. `xrayRoot.visible` is set first because
  // the last line uses it.
  function syncVisibility(): void {
    root.visible = network.visible;
    xrayRoot.visible = network.visible && network.xray;
    interchange.solid.visible = interchange.xray.visible = visibleLines.R || visibleLines.O;
    for (const line of KAOHSIUNG_LINES) layers[line].solid.visible = layers[line].xray.visible = visibleLines[line];
    network.structure.visible = visibleLines.R;
    network.xrayStructure.visible = visibleLines.R && xrayRoot.visible;
  }

  return {
    root,
    ghost: xrayRoot,
    stationObjects,
    pickables,
    syncVisibility,
    lineVisible: (line: KaohsiungLine) => visibleLines[line],
    setLineVisible(line: KaohsiungLine, on: boolean): void {
      // The line can come from a checkbox's data attribute through a cast, so a value that is not
      // a line is ignored.
      if (KAOHSIUNG_LINES.includes(line)) visibleLines[line] = on;
      syncVisibility();
    },
    night(on: boolean): void {
      platform.emissiveIntensity = on ? NIGHT_GLOW : 0;
    },
    setOverviewVisible(on: boolean): void {
      for (let i = 0; i < overviews.length; i++) overviews[i].visible = on;
    },
  };
}

/** Returns a copy of an underground station that can be seen through the ground. */
function createXrayCopy(station: Object3D): Object3D {
  const copy = station.clone();
  for (const part of copy.children as Mesh[]) {
    // A clone shares its materials with the original. Each part therefore gets a new one, since
    // changing the shared material would make the solid station translucent too. The loop covers
    // direct children only, which suffices because `buildStation` nests nothing deeper.
    part.material = markPlainColour(translucent((part.material as MeshStandardMaterial).color, 0.6));
    part.renderOrder = XRAY_ORDER.station;
  }
  return copy;
}

/**
 * Cuts off the beginning of a path. The first point is interpolated at `start`, and only points
 * strictly beyond it follow, so none occurs twice. For points at 0, 100 and 200 m and a start of
 * 150, the result has the points at 150 and 200.
 */
const pathFrom = ({ points, distances, sample }: TrackPath, start: number): TrackPath =>
  createTrackPath({ points: [sample(start), ...points.filter((_, i) => distances[i] > start)] });

/**
 * Returns the track of a line from the timetable file. That of the red line begins beyond R4A, because the part near
 * the airport is drawn separately, in more detail.
 */
function createSectionFromTimetable({ line, physical: trackPath, anchors }: KaohsiungAlignment): LineSection {
  const isLightRail = line === 'C';
  const offset = TRACK_OFFSET_M[line];
  const lastDetailedStation = line === 'R' ? anchors.find(({ station }) => station === 'R4A') : undefined;
  // With R4A at 5000 m, the section begins at 5180 m. Other lines, and a red line without that
  // anchor, begin at 0.
  const start = lastDetailedStation ? lastDetailedStation.at + SECTION_OVERRUN_M : 0;
  // The offsets give two tracks, one on each side of the centre line. All of the light rail is
  // marked as a bridge here; `buildSupports` later leaves out the piers where the track is low.
  return {
    path: createTrackPath({ points: simplifyTrack(pathFrom(trackPath, start)) }),
    trackOffsets: [-offset, offset],
    underground: !isLightRail,
    bridge: isLightRail,
  };
}

/**
 * Returns the parts of a line that the map data contain, with ramps up to the viaducts. Only used if there is no
 * timetable file, which otherwise provides the track of the whole line.
 */
function createSectionsFromMap(
  { tracks }: KaohsiungRegionalRecord,
  line: KaohsiungLine,
  terrainHeight: GroundHeight,
): LineSection[] {
  // Viaducts of all lines are considered, not only those of `line`.
  const viaductEnds = tracks
    .filter(({ bridge }) => bridge)
    .flatMap(({ points }) => [points[0], points[points.length - 1]]);
  function placeOnTerrainOrRamp([x, y, z]: TrackPoint): TrackPoint {
    // Only points from 0 to just under 2 m can be raised to a ramp. Those below the ground or
    // already on a viaduct keep their height, and the terrain's height is added in both cases.
    const isOnGround = y >= 0 && y < VIADUCT.minHeightM;
    if (!isOnGround) return [x, y + terrainHeight(x, z), z];
    // A ramp falls evenly from 5 m at the viaduct's end to 0 at a distance of 90 m, so a point 45
    // m away gets 2.5 m. Farther out the value is negative and the point's own height wins, as it
    // does if there are no viaducts.
    const rampHeights = viaductEnds.map(
      (end) => VIADUCT.usualHeightM * (1 - Math.hypot(end[0] - x, end[2] - z) / VIADUCT.rampM),
    );
    return [x, Math.max(y, ...rampHeights) + terrainHeight(x, z), z];
  }
  return tracks
    .filter((track) => track.line === line)
    .map(({ points, underground, bridge }) => ({
      path: createTrackPath({ points: points.map(placeOnTerrainOrRamp) }),
      trackOffsets: [0],
      underground,
      bridge,
    }));
}

function* addTracks(
  { solid, xray }: Record<'solid' | 'xray', Object3D>,
  line: KaohsiungLine,
  sections: LineSection[],
  terrainHeight: GroundHeight,
): SlicedBuild<void> {
  const bed = new MeshStandardMaterial({ color: line === 'C' ? 0x6f8763 : 0x6d7375, roughness: 1, side: DoubleSide });
  const rail = new MeshStandardMaterial({ color: 0xb7c1c5, roughness: 0.45, metalness: 0.5, side: DoubleSide });
  const tunnel = markPlainColour(translucent(0xa5b2b7, 0.18));
  const deck = matte(0xa9b1b3, 1);
  const supports: PierPart[] = [];
  for (const { path, trackOffsets, underground, bridge } of sections) {
    for (const offset of trackOffsets) {
      // Builds a strip along the current track. `toRightM` is added to the track's own offset,
      // which puts the two rails on either side of that track and not of the line's centre.
      const buildRibbon = ({ width = 0, lift = 0, toRightM = 0, beamDepth = 0 }) =>
        buildTrackRibbon(path, width, offset + toRightM, lift, undefined, beamDepth);
      const bedWidth = line === 'C' ? 2.6 : 3.6;
      solid.add(namedMesh(`Mapped ${line} track beds`, buildRibbon({ width: bedWidth, lift: -0.12 }), bed));
      for (const toRightM of [-RAIL_OFFSET_M, RAIL_OFFSET_M])
        solid.add(railMesh(`Mapped ${line} running rails`, buildRibbon({ width: 0.09, lift: 0.07, toRightM }), rail));
      if (underground) {
        const tunnelRibbon = buildRibbon({ width: 4.5, lift: 0.08 });
        xray.add(namedMesh(`Mapped ${line} underground alignment`, tunnelRibbon, tunnel, XRAY_ORDER.track));
      }
      // Pauses after each track. The yield stands before the `continue`, so tracks without a
      // bridge pause too.
      yield;
      if (!bridge) continue;
      const deckRibbon = buildRibbon({ width: 3.8, lift: -VIADUCT.deckBelowTrackM, beamDepth: VIADUCT.beamM });
      solid.add(namedMesh('Estimated light-rail bridge decks', deckRibbon, deck));
      supports.push(...buildSupports(path, offset, terrainHeight));
    }
  }
  // The piers of all sections are gathered first, so that the line needs only one set of
  // instances.
  if (supports.length)
    solid.add(Object.assign(createPierInstances(supports, matte(0xb7c0bd)), { name: 'Estimated LRT bridge supports' }));
}

/**
 * Returns the piers of a viaduct. They end below the deck, because a taller pier would stick out of the track on a
 * ramp.
 */
function buildSupports(path: TrackPath, offset: number, terrainHeight: GroundHeight): PierPart[] {
  // The piers end 0.35 + 0.5 / 2 = 0.6 m below the track, which is halfway into the beam.
  const shape = { width: 0.8, belowTrackM: VIADUCT.deckBelowTrackM + VIADUCT.beamM / 2 };
  // Where a ramp is less than 2 m above the terrain, the deck gets no pier.
  const isRaised = (distance: number) => {
    const [x, y, z] = path.sample(distance);
    return y - terrainHeight(x, z) >= VIADUCT.minHeightM;
  };
  return rangeInclusive(12, path.length, VIADUCT.supportEveryM)
    .filter(isRaised)
    .flatMap((distance) => buildPierParts(path, distance, terrainHeight, shape, offset));
}

/**
 * Builds a station around its own origin, with x along the track and z across it. `placeAtTrack`
 * moves and turns the finished group, so the heights here are relative to the track.
 */
function buildStation({ id, name }: KaohsiungStation, line: KaohsiungLine, platform: Material): Object3D {
  const group = namedGroup(`${id} ${name}`, {
    metroStation: id,
    line,
    accuracy: 'mapped-coordinate/estimated-platform-and-elevation',
    depth_m: null,
  });
  const colour = matte(lineColour(line));
  // Red and orange stations get one platform in the middle. Its top is at 0.25 m, and the coloured
  // strips, 0.04 m thick and centred at 0.27 m, lie exactly on it.
  if (line !== 'C') {
    const length = 120;
    return group.add(
      namedBox('MRT illustrative platform', [length, 0.5, 7.5], [0, 0, 0], platform),
      ...[-3.3, 3.3].map((z) => namedBox('MRT platform edge', [length, 0.04, 0.18], [0, 0.27, z], colour)),
      namedBox('MRT illustrative ceiling', [length, 0.22, 12], [0, 5.3, 0], platform),
    );
  }
  const length = 42;
  // A tram stop has a platform on each side. Each is 2.3 m wide, so its inner edge is 4.15 - 1.15
  // = 3 m from the centre. The canopy supports reach from the platform's top at 0.3 m up to 3.1 m,
  // the middle of the canopy.
  for (const z of [-TRAM_PLATFORM_Z, TRAM_PLATFORM_Z]) {
    group.add(
      namedBox('LRT illustrative side platform', [length, 0.3, 2.3], [0, 0.15, z], platform),
      namedBox('LRT illustrative canopy', [0.65 * length, 0.16, 2.4], [0, 3.1, z * 1.02], colour),
      ...[-1, 1].map((end) =>
        namedBox('LRT canopy support', [0.15, 2.8, 0.15], [(end * length) / 4, 1.7, z], platform),
      ),
    );
  }
  return group;
}

/**
 * Builds a coloured line with dots for the stations. It is shown from high above, where tracks and platforms are
 * thinner than a pixel.
 */
function buildLineOverview(
  line: KaohsiungLine,
  paths: TrackPath[],
  stations: KaohsiungStation[],
  terrainHeight: GroundHeight,
): Object3D {
  const color = lineColour(line);
  // The parts are made visible because the group around them decides whether they are shown.
  const sections = paths.map((path) =>
    Object.assign(buildOverviewLine(createTrackPath({ points: simplifyTrack(path) }), color, terrainHeight), {
      visible: true,
    }),
  );
  // The dots lie on the terrain, even for underground stations.
  const places = stations.map(({ position: [x, , z] }) => new Vector3(x, terrainHeight(x, z), z));
  // Without size attenuation a dot measures 6 pixels at any distance, and without the depth test
  // neither terrain nor buildings cover it.
  const paint = new PointsMaterial({
    color,
    size: STATION_DOT_PX,
    sizeAttenuation: false,
    depthTest: false,
    transparent: true,
    fog: false,
    toneMapped: false,
  });
  const view = namedGroup(`${kaohsiungLineNames[line]} from afar`).add(
    ...sections,
    new Points(new BufferGeometry().setFromPoints(places), paint),
  );
  // Hidden until `setOverviewVisible(true)` is called.
  return Object.assign(view, { visible: false });
}
