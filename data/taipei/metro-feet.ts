import { Mesh, type Object3D, Vector3 } from 'three';
import {
  boundsOf,
  boundsRing,
  offsetPoint,
  type PlanPoint,
  type Polyline,
  planLine,
  segmentsOf,
} from '../../app/src/core/plan';
import { createNetworkMaterials } from '../../app/src/transit/kit/network/materials';
import { orientMetroNetwork } from '../../app/src/transit/kit/network/orientation';
import { createTrackPath } from '../../app/src/transit/kit/track-path';
import {
  buildPiersUnder,
  buildWenhuStation,
  ELEVATED_FROM_M,
  layoutWenhuStation,
} from '../../app/src/transit/taipei-metro/wenhu-line';
import { once } from '../lib/once';
import { songshanMetroNetwork } from '../rail/scene/songshan';
import type { MetroBody } from '../surroundings/street-courses';
import { metroTracks } from './terrain';

const ON_STREET_M = 1.5; // higher than the foot of a wall, lower than what cars pass under

const COLUMN_M = 0.7;
const WALL_M = 0.3;

const raisedStations = once(() => {
  const { tracks, stations } = orientMetroNetwork(songshanMetroNetwork());
  return {
    pair: tracks.map((track) => createTrackPath(track)),
    stations: stations.filter((each) => !each.underground),
  };
});

export function metroBodies(): MetroBody[] {
  const rows = metroTracks().flatMap(({ points }) =>
    segmentsOf(points)
      .filter((step) => step.every(([, y]) => y > ELEVATED_FROM_M))
      .map(([from, to]): MetroBody => ({ from: [from[0], from[2]], to: [to[0], to[2]], halfWidth: COLUMN_M })),
  );
  const { pair, stations } = raisedStations();
  const halls = stations.map((record): MetroBody => {
    const { station, length, yaw, layout } = layoutWenhuStation(record, pair);
    const [x, , z] = station.position;
    const ahead: PlanPoint = [Math.cos(yaw), -Math.sin(yaw)];
    const end = (side: number) => offsetPoint([x, z], ahead, (side * length) / 2);
    return { from: end(-1), to: end(1), halfWidth: layout.width / 2 + WALL_M };
  });
  return [...rows, ...halls, ...halls.flatMap((hall, i) => stairsBeside(hall, stationEdges()[i]))];
}

/** What of a station comes down beside its hall, on either side. */
function stairsBeside({ from, to, halfWidth }: MetroBody, edges: readonly { points: Polyline }[]): MetroBody[] {
  return [planLine(from, to), planLine(to, from)].flatMap((line) => {
    const feet = edges.flatMap(({ points }) => points.map(line.toLocal)).filter(([, right]) => right > halfWidth);
    if (feet.length === 0) return [];
    const [first, last, , max] = boundsOf(feet);
    return [{ from: line.toWorld(first), to: line.toWorld(last), halfWidth: max + WALL_M, isOneSided: true }];
  });
}

/** What of the metro stands on the streets: the columns of its viaducts, and its stations' columns, walls and stairs. */
export function metroFeet(): { points: Polyline }[] {
  const columns = metroTracks()
    .flatMap((track) => buildPiersUnder(createTrackPath(track)))
    .filter(({ position: [, y], size: [, height] }) => y - height / 2 < ON_STREET_M)
    .map(({ size: [width], position: [x, , z] }) => ({ points: boundsRing(boundsOf([[x, z]], width / 2)) }));
  return [...columns, ...stationEdges().flat()];
}

/** Of each raised station. */
const stationEdges = once(() => {
  const { pair, stations } = raisedStations();
  const materials = createNetworkMaterials();
  return stations.map((station) => edgesOnStreet(buildWenhuStation(station, pair, materials)));
});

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
