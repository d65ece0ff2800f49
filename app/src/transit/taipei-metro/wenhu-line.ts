/*
 * Builds the guideway, piers and stations of a line for rubber-tyred trains as scene objects. One
 * height test decides where a track counts as elevated, so that piers and deck appear on the same
 * stretches. Stations are laid out first, from their two tracks, and then built in a local frame
 * that is moved and turned as a whole. Track paths are only read, and most materials come from the
 * caller.
 */
import type { Object3D } from 'three';
import { rangeInclusive } from '../../core/plan';
import { extrudeOutline } from '../../scene/blocks/geometry/extrude-outline';
import { buildRibbonGeometry } from '../../scene/blocks/geometry/surface-geometry';
import { matte, type NetworkMaterials, translucent } from '../kit/network/materials';
import { layoutStationPlatforms, type Platform } from '../kit/network/platform-layout';
import { buildStationStructure } from '../kit/network/station-structure';
import { markPlainColour } from '../kit/network/still-batches';
import {
  buildPierParts,
  createPierInstances,
  namedBox,
  namedGroup,
  namedMesh,
  type PierPart,
} from '../kit/network/track-parts';
import { buildTrackRibbon } from '../kit/network/track-ribbon';
import { XRAY_ORDER } from '../kit/network/underground-view';
import type { MetroStation, MetroTrack } from '../kit/network-data';
import { lerpPoint, type TrackPath, trackYaw } from '../kit/track-path';

/**
 * The comparison is strict: a track at exactly this height gets neither piers nor deck.
 */
export const ELEVATED_FROM_M = 2;
export const DECK_BEAM_M = 0.7;
/**
 * The model's tyres stand at the same 0.94 m from the middle of the car. Change both together, or
 * the wheels leave the running surfaces.
 */
const TYRE_OFFSET_M = 0.94;
export const TAIPEI_PIER_SPACING_M = 45;
/**
 * Heights are relative to the running surface. The platform's underside is at 0.495 − 0.65 =
 * −0.155 m.
 */
const PLATFORM = { top: 0.495, thickness: 0.65, usualLength: 65 };

/**
 * Returns the piers where a track runs on a viaduct. Their caps lie `belowTrackM` metres under the track, within the
 * deck.
 */
export function buildPiersUnder(path: TrackPath, belowTrackM = 0.3): PierPart[] {
  const [from, to] = path.visible_range ?? [0, path.length];
  // Pier positions given with the path replace the regular spacing, but pass the same filter:
  // those outside the visible range, near the ground or underground are dropped.
  return (path.piers ?? rangeInclusive(from, to, TAIPEI_PIER_SPACING_M))
    .filter((distance) => distance >= from && distance <= to && isElevated(path, distance))
    .flatMap((distance) =>
      buildPierParts(path, distance, () => 0, { width: 1.4, belowTrackM, cap: { size: [4, 0.45, 3.7], belowTrackM } }),
    );
}

const isElevated = (path: TrackPath, distance: number) =>
  path.sample(distance)[1] > ELEVATED_FROM_M && !path.isUnderground(distance);

/**
 * Builds a guideway for rubber-tyred trains, with running surfaces instead of rails. Yields its parts one by one, so
 * that the caller can pause in between.
 */
export function* buildGuidewayParts(path: TrackPath, materials: NetworkMaterials): Generator<Object3D> {
  // As this is a generator, each part is built only when the caller asks for the next one.
  yield createPierInstances(buildPiersUnder(path), materials.concrete);
  const runningSurface = matte(0xc9cbc4);
  yield namedMesh('Guideway bed', buildTrackRibbon(path, 3.5), matte(0x707674, 1));
  // Each strip is 0.38 m wide, so it covers 0.75 to 1.13 m from the track's middle.
  for (const side of [-1, 1])
    yield namedMesh('Running surface', buildTrackRibbon(path, 0.38, side * TYRE_OFFSET_M, 0.08), runningSurface);
  const deckLift = -0.05;
  // The deck is 1.07 m deep, enough to enclose pier caps that are 0.45 m high and lie 0.3 m below
  // the track.
  const deckDepth = 0.37 + DECK_BEAM_M;
  const isOnViaduct = (distance: number) => isElevated(path, distance);
  const deck = buildTrackRibbon(path, 3.9, 0, deckLift, false, deckDepth, isOnViaduct);
  yield namedMesh('Elevated deck', deck, materials.concrete);
}

/** Builds the covered part of a guideway for the underground view. */
export function buildXrayGuideway(path: TrackPath): Object3D {
  const undergroundOnly = true;
  const ribbon = buildTrackRibbon(path, 3.8, 0, 0.1, undergroundOnly);
  return namedMesh('Covered railway xray', ribbon, markPlainColour(translucent(0xd9a866, 0.5)), XRAY_ORDER.track);
}

/** Lays out a station between its southbound and its northbound track. */
export function layoutWenhuStation(station: MetroStation, tracks: readonly TrackPath<MetroTrack>[]) {
  const { id, structure } = station;
  // The order of `tracks` matters: southbound first, then northbound. Both paths must know the
  // station, since a missing entry throws here.
  const [southDistance, northDistance] = tracks.map((path) => path.stations[id].distance);
  const [southTrack, northTrack] = tracks;
  // The station lies halfway between its tracks. With track points at z = 0 and z = 8, its own z
  // is 4.
  const position = lerpPoint(southTrack.sample(southDistance), northTrack.sample(northDistance), 0.5);
  const placedStation = { ...station, position };
  const length = structure?.length ?? PLATFORM.usualLength;
  const yaw = trackYaw(southTrack, southDistance, 15);
  // The layout receives the resolved length, so that it agrees with the `length` returned to the
  // caller even if the station data has none.
  const layout = layoutStationPlatforms({ ...placedStation, structure: { ...structure, length } }, tracks, yaw);
  return { station: placedStation, length, yaw, layout };
}

/**
 * Builds a station between its two tracks. In its frame, x runs along the line, z across it, and y up from the running
 * surface.
 */
export function buildWenhuStation(
  station: MetroStation,
  tracks: readonly TrackPath<MetroTrack>[],
  materials: NetworkMaterials,
): Object3D {
  const { id, name, underground } = station;
  const { station: placedStation, length, yaw, layout } = layoutWenhuStation(station, tracks);
  const group = namedGroup(`${id} ${name}`, { metroStation: id });
  // Position and rotation are set on the group alone. Everything added below uses local
  // coordinates, with the station's middle at zero.
  group.position.fromArray(placedStation.position);
  group.rotation.y = yaw;
  for (const platform of layout.platforms) addPlatform(group, platform, length, underground === true, materials);
  group.add(namedBox('station-base', [length + 4, 0.45, layout.width], [0, -0.55, 0], materials.concrete));
  // An underground station gets a glass ceiling, and any other the structure shared with other
  // networks.
  if (underground)
    group.add(namedBox('station-ceiling', [length + 5, 0.35, layout.width + 1], [0, 4.8, 0], materials.glass));
  else buildStationStructure(group, layout, placedStation, materials);
  return group;
}

function addPlatform(
  station: Object3D,
  { type, z, edges, points }: Platform,
  length: number,
  underground: boolean,
  materials: NetworkMaterials,
): void {
  const shape = extrudeOutline(points, PLATFORM.thickness, PLATFORM.top - PLATFORM.thickness);
  // `Object.assign` replaces the mesh's whole `userData`, so nothing set there earlier survives.
  // Underground platforms also get seven columns, from x = −27 to 27 in steps of 9, which fit
  // within the usual length of ±32.5 m.
  station.add(
    Object.assign(namedMesh('platform', shape, materials.platform), {
      userData: { platform: true, platformType: type },
    }),
    ...edges.map((edge) => namedMesh('platform-edge', buildRibbonGeometry(edge.points, 0.18, 0.52), materials.yellow)),
    namedBox('platform-light', [length - 4, 0.12, 0.24], [0, 4.45, z], materials.lamp),
    ...(underground ? rangeInclusive(-27, 27, 9) : []).map((x) =>
      namedBox('platform-column', [0.3, 4.4, 0.3], [x, 2.5, z], materials.concrete),
    ),
  );
}
