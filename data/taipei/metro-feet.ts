import { Mesh, type Object3D, Vector3 } from 'three';
import { boundsOf, boundsRing, type PlanPoint, type Polyline } from '../../app/src/core/plan';
import { createNetworkMaterials } from '../../app/src/transit/kit/network/materials';
import { orientMetroNetwork } from '../../app/src/transit/kit/network/orientation';
import { createTrackPath } from '../../app/src/transit/kit/track-path';
import { buildWenhuStation, piersUnder } from '../../app/src/transit/taipei-metro/wenhu-line';
import { songshanMetroNetwork } from '../rail/scene/songshan';
import { metroTracks } from './terrain';

const ON_STREET_M = 1.5; // higher than the foot of a wall, lower than what cars pass under

/** What of the metro stands on the streets: the columns of its viaducts, and its stations' columns, walls and stairs. */
export function metroFeet(): { points: Polyline }[] {
  const columns = metroTracks()
    .flatMap((track) => piersUnder(createTrackPath(track)))
    .filter(({ position: [, y], size: [, height] }) => y - height / 2 < ON_STREET_M)
    .map(({ size: [width], position: [x, , z] }) => ({ points: boundsRing(boundsOf([[x, z]], width / 2)) }));
  const { tracks, stations } = orientMetroNetwork(songshanMetroNetwork());
  const pair = tracks.map((track) => createTrackPath(track));
  const materials = createNetworkMaterials();
  return [
    ...columns,
    ...stations
      .filter(({ underground }) => !underground)
      .flatMap((station) => edgesOnStreet(buildWenhuStation(station, pair, materials))),
  ];
}

function edgesOnStreet(station: Object3D): { points: Polyline }[] {
  const edges: { points: Polyline }[] = [];
  station.updateMatrixWorld();
  station.traverse((part) => {
    if (!(part instanceof Mesh) || part.name !== 'station-structure') return;
    const { index, attributes } = part.geometry;
    const corners = Array.from({ length: (index ?? attributes.position).count }, (_, i) =>
      new Vector3().fromBufferAttribute(attributes.position, index?.getX(i) ?? i).applyMatrix4(part.matrixWorld),
    );
    for (let i = 0; i < corners.length; i += 3) {
      const feet = corners.slice(i, i + 3).filter(({ y }) => y < ON_STREET_M);
      if (feet.length > 1) edges.push({ points: feet.map(({ x, z }): PlanPoint => [x, z]) });
    }
  });
  return edges;
}
