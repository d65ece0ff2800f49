import { Group, type Object3D } from 'three';
import { withoutPauses } from '../../../scene/blocks/geometry/sliced-build';
import type { GroundHeight } from '../../../scene/contracts/scene-model';
import type { MetroNetworkData, MetroStation, MetroTrack } from '../network-data';
import { type TrackPath, trackYaw } from '../track-path';
import { createNetworkMaterials, setNetworkNight } from './materials';
import { orientMetroNetwork } from './orientation';
import { layoutStationPlatforms, type PlatformLayout, UNDERGROUND_STATION_M } from './platform-layout';
import { addStationPlatforms } from './station-platforms';
import { buildStationStructure } from './station-structure';
import { mergeStaticMeshesInSlices } from './still-batches';
import {
  buildInnerTrack,
  buildRails,
  buildSiding,
  buildTunnelGhost,
  buildViaduct,
  instancePiers,
  layOnTerrain,
  namedMesh,
  type Pier,
} from './track-parts';
import { createNetworkFrame, createStationGhosts } from './underground-view';

const ELEVATED_STATION_M = 104;
const HEADING_REACH_M = 20;

/**
 * Two tracks, S and N, with their viaducts, tunnels and stations; heights in the data are above `terrainHeight`. All of
 * it takes about a dozen draws. With `batched: false` the caller may change `structure` and `ghostStructure` first, and
 * then hands both to `batchStillMeshes`.
 */
export const buildMetroNetwork = withoutPauses(buildMetroNetworkInSlices);

export function* buildMetroNetworkInSlices(
  data: Pick<MetroNetworkData, 'stations' | 'tracks'>,
  terrainHeight: GroundHeight = () => 0,
  { name = 'Airport MRT · A10–A19', batched = true } = {},
) {
  const { tracks, stations } = orientMetroNetwork(data);
  const frame = createNetworkFrame(name);
  const { ghostStructure } = frame;
  const structure = new Group();
  frame.root.add(structure);
  const materials = createNetworkMaterials();
  const ghosts = createStationGhosts();
  const paths = new Map<string, TrackPath<MetroTrack>>(
    tracks.map((track) => [track.id, layOnTerrain(track, terrainHeight)]),
  );
  const stationObjects = new Map<string, Object3D>();
  const pickables: Object3D[] = [];
  const piers: Pier[] = [];

  function addTrack(path: TrackPath): void {
    const { beam, supports } = buildViaduct(path, terrainHeight);
    structure.add(...buildRails(path, materials), namedMesh('Continuous viaduct deck', beam, materials.concrete));
    piers.push(...supports);
    ghostStructure.add(...buildTunnelGhost(path, materials));
  }

  function addGhost(original: Object3D, parent: Object3D): void {
    const ghost = ghosts.copy(original);
    if (original !== parent) ghost.applyMatrix4(parent.matrix);
    ghost.userData['metroStation'] = parent.userData['metroStation'];
    ghostStructure.add(ghost);
    pickables.push(ghost);
  }

  function addStation(station: MetroStation): void {
    const { id, position, underground = false } = station;
    const south = paths.get('S')!;
    const group = new Group();
    group.name = `${id} ${station.name}`;
    group.position.fromArray(position).y += terrainHeight(position[0], position[2]);
    group.rotation.y = trackYaw(south, south.stations[id].distance, HEADING_REACH_M);
    const layout = layoutStationPlatforms(station, tracks, group.rotation.y);
    group.userData = { metroStation: id, platformLayout: layout };
    const length = station.structure?.length ?? (underground ? UNDERGROUND_STATION_M : ELEVATED_STATION_M);
    addStationPlatforms(group, layout, { length, underground }, materials);
    if (underground) addGhost(group, group);
    else buildStationStructure(group, layout, station, materials, terrainHeight);
    for (const part of group.children) if (part.userData['underground']) addGhost(part, group);
    structure.add(group);
    stationObjects.set(id, group);
    pickables.push(group);

    for (const siding of station.auxiliary_tracks ?? []) {
      const built = buildSiding(
        `${id} mapped siding ${siding.id}`,
        layOnTerrain(siding, terrainHeight),
        materials,
        terrainHeight,
      );
      structure.add(built.group);
      piers.push(...built.piers);
    }
    addInnerTracks(id, layout, length);
  }

  function addInnerTracks(stationId: string, layout: PlatformLayout, length: number): void {
    for (const inner of layout.tracks.filter(({ mapped }) => !mapped)) {
      const outer = layout.tracks.find(({ mapped, direction }) => mapped && direction === inner.direction)!;
      const main = paths.get(inner.direction)!;
      const { group, ghost } = buildInnerTrack(
        main,
        main.stations[stationId].distance,
        length,
        inner.z - outer.z,
        materials,
      );
      group.userData['platformNumber'] = inner.number;
      structure.add(group);
      ghostStructure.add(ghost);
    }
  }

  function setNight(on: boolean): void {
    setNetworkNight(materials, on);
    ghosts.followSources();
  }

  for (const path of paths.values()) yield addTrack(path);
  for (const station of stations) yield addStation(station);
  if (piers.length > 0) structure.add(instancePiers(piers, materials.concrete));
  structure.traverse((part) => Object.assign(part, { castShadow: false, receiveShadow: true }));
  if (batched) for (const group of [structure, ghostStructure]) yield* mergeStaticMeshesInSlices(group);
  return Object.assign(frame, { structure, materials, ghosts, paths, stationObjects, pickables, setNight });
}

export type BuiltMetroNetwork = ReturnType<typeof buildMetroNetwork>;
