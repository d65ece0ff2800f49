/*
 * Turns station and track data into one object that holds the scene groups and the means to update
 * them. The data are first put into right-hand running, so every later lookup of S or N refers to
 * the swapped ids. Tracks come first, then stations. Both add to the shared groups `structure` and
 * `xrayStructure` and to one list of piers, which becomes a mesh only when both loops have ended.
 * Merging comes last, because it needs the finished groups.
 */
import { Group, type Object3D } from 'three';
import { withoutPauses } from '../../../scene/blocks/geometry/sliced-build';
import type { GroundHeight } from '../../../scene/contracts/scene-model';
import type { MetroNetworkData, MetroStation, MetroTrack } from '../network-data';
import { type TrackPath, trackYaw } from '../track-path';
import { createNetworkMaterials, setNetworkNight } from './materials';
import { orientMetroNetwork } from './orientation';
import { layoutStationPlatforms, type PlatformLayout, UNDERGROUND_STATION_M } from './platform-layout';
import { addPlatformLevel } from './station-platforms';
import { buildStationStructure } from './station-structure';
import { mergeStaticMeshesInSlices } from './still-batches';
import {
  buildInnerTrack,
  buildRails,
  buildSiding,
  buildViaduct,
  buildXrayTunnel,
  createPathOnTerrain,
  createPierInstances,
  namedMesh,
  type PierPart,
} from './track-parts';
import { createNetworkBase, createXrayCopies } from './underground-view';

/**
 * Applies only if the data give no structure length. `layoutStationPlatforms` has its own default
 * of 65 m for the platform outlines, so changing one does not change the other.
 */
const ELEVATED_STATION_M = 104;
const HEADING_REACH_M = 20;

/**
 * Builds a metro line with its two tracks S and N, viaducts, tunnels and stations. Heights in the data are relative to
 * `terrainHeight`. The line takes about a dozen draw calls. With `batched: false`, the meshes in the result's groups
 * `structure` and `xrayStructure` stay separate, so that the caller can change them. The caller must then merge each
 * group with `mergeStaticMeshes`.
 */
export const buildMetroNetwork = withoutPauses(buildMetroNetworkInSlices);

/**
 * Pauses after each track and each station, and while merging, so that a caller can spread the
 * work. The network is complete only in the generator's return value.
 */
export function* buildMetroNetworkInSlices(
  data: Pick<MetroNetworkData, 'stations' | 'tracks'>,
  terrainHeight: GroundHeight = () => 0,
  { name = 'Airport MRT · A10–A19', batched = true } = {},
) {
  const { tracks, stations } = orientMetroNetwork(data);
  const base = createNetworkBase(name);
  const { xrayStructure } = base;
  const structure = new Group();
  base.root.add(structure);
  const materials = createNetworkMaterials();
  const xrayCopies = createXrayCopies();
  // The keys are the ids after orientation. Stations look up S here, and inner tracks look up
  // their direction, so both ids must be present as soon as there is a station.
  const paths = new Map<string, TrackPath<MetroTrack>>(
    tracks.map((track) => [track.id, createPathOnTerrain(track, terrainHeight)]),
  );
  const stationObjects = new Map<string, Object3D>();
  const pickables: Object3D[] = [];
  const piers: PierPart[] = [];

  function addTrack(path: TrackPath): void {
    const { beam, supports } = buildViaduct(path, terrainHeight);
    structure.add(...buildRails(path, materials), namedMesh('Continuous viaduct deck', beam, materials.concrete));
    piers.push(...supports);
    xrayStructure.add(...buildXrayTunnel(path, materials));
  }

  /** Adds a copy of a station, or of a part of it, to the underground view. */
  function addXrayCopy(original: Object3D, station: Object3D): void {
    const copy = xrayCopies.copy(original);
    const isPartOfStation = original !== station;
    if (isPartOfStation) copy.applyMatrix4(station.matrix);
    // Picking finds the copy instead of the original, so the copy needs the station's id as well.
    copy.userData['metroStation'] = station.userData['metroStation'];
    xrayStructure.add(copy);
    pickables.push(copy);
  }

  function addStation(station: MetroStation): void {
    const { id, position, underground = false } = station;
    const south = paths.get('S')!;
    const group = new Group();
    group.name = `${id} ${station.name}`;
    // `fromArray` sets all three coordinates and returns the vector, whose y is then raised by the
    // ground height. A station at y = -12 on ground at 50 ends up at 38.
    group.position.fromArray(position).y += terrainHeight(position[0], position[2]);
    // The heading must be set before the layout, which uses it to convert the tracks to the
    // station's frame. A station that track S does not list throws here.
    group.rotation.y = trackYaw(south, south.stations[id].distance, HEADING_REACH_M);
    const layout = layoutStationPlatforms(station, tracks, group.rotation.y);
    group.userData = { metroStation: id, platformLayout: layout };
    const length = station.structure?.length ?? (underground ? UNDERGROUND_STATION_M : ELEVATED_STATION_M);
    addPlatformLevel(group, layout, { length, underground }, materials);
    if (underground) addXrayCopy(group, group);
    else buildStationStructure(group, layout, station, materials, terrainHeight);
    for (const part of group.children) if (part.userData['underground']) addXrayCopy(part, group);
    structure.add(group);
    stationObjects.set(id, group);
    pickables.push(group);

    for (const siding of station.auxiliary_tracks ?? []) {
      const built = buildSiding(
        `${id} mapped siding ${siding.id}`,
        createPathOnTerrain(siding, terrainHeight),
        materials,
        terrainHeight,
      );
      // Sidings go into `structure` and not into the station's group, because their points are in
      // the network's coordinates, like those of the main tracks.
      structure.add(built.group);
      piers.push(...built.piers);
    }
    addInnerTracks(id, layout, length);
  }

  /** Adds the tracks of a station that the network data lack. Each branches off the main track of its direction. */
  function addInnerTracks(stationId: string, { tracks: stationTracks }: PlatformLayout, length: number): void {
    for (const { direction, z, number, mapped: isInNetworkData } of stationTracks) {
      if (isInNetworkData) continue;
      const mainTrack = stationTracks.find((track) => track.mapped && track.direction === direction)!;
      const path = paths.get(direction)!;
      const stationDistance = path.stations[stationId].distance;
      // The last number is the sideways distance from the main track. With the main track at z = 9
      // and the inner one at 3.4, it is -5.6.
      const { group, xrayCopy } = buildInnerTrack(path, stationDistance, length, z - mainTrack.z, materials);
      group.userData['platformNumber'] = number;
      structure.add(group);
      xrayStructure.add(xrayCopy);
    }
  }

  function setNight(on: boolean): void {
    setNetworkNight(materials, on);
    xrayCopies.syncMaterials();
  }

  for (const path of paths.values()) yield addTrack(path);
  for (const station of stations) yield addStation(station);
  // Viaducts and sidings have both added their supports by now. Without supports, no pier object
  // is created.
  if (piers.length > 0) structure.add(createPierInstances(piers, materials.concrete));
  // `traverse` reaches only what is already attached, so this has to follow the last addition to
  // `structure`.
  structure.traverse((part) => Object.assign(part, { castShadow: false, receiveShadow: true }));
  if (batched) for (const group of [structure, xrayStructure]) yield* mergeStaticMeshesInSlices(group);
  return Object.assign(base, { structure, materials, xrayCopies, paths, stationObjects, pickables, setNight });
}

export type BuiltMetroNetwork = ReturnType<typeof buildMetroNetwork>;
