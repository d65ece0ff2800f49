import { Mesh, type Object3D, Vector3 } from 'three';
import {
  boundsOf,
  boundsRing,
  offsetPoint,
  type PlanLine,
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
import type { MetroStrip } from '../surroundings/street-courses';
import { metroTracks } from './terrain';

// Walls and piers begin below this height. Structures that begin above it are decks and roofs: cars pass under them.
const MAX_STREET_LEVEL_M = 1.5;

const HALF_PIER_M = 0.7;
const WALL_THICKNESS_M = 0.3;

const elevatedStations = once(() => {
  const { tracks, stations } = orientMetroNetwork(songshanMetroNetwork());
  return {
    trackPair: tracks.map((track) => createTrackPath(track)),
    stations: stations.filter((station) => !station.underground),
  };
});

/** Returns the viaducts' rows of piers and the elevated stations as strips that streets must avoid. */
export function findMetroObstacles(): MetroStrip[] {
  const pierRows = metroTracks().flatMap(({ points }) =>
    segmentsOf(points)
      .filter((segment) => segment.every(([, y]) => y > ELEVATED_FROM_M))
      .map(([from, to]): MetroStrip => ({ from: [from[0], from[2]], to: [to[0], to[2]], halfWidth: HALF_PIER_M })),
  );
  const { trackPair, stations } = elevatedStations();
  const halls = stations.map((record): MetroStrip => {
    const { station, length, yaw, layout } = layoutWenhuStation(record, trackPair);
    const [x, , z] = station.position;
    const direction: PlanPoint = [Math.cos(yaw), -Math.sin(yaw)];
    return {
      from: offsetPoint([x, z], direction, -length / 2),
      to: offsetPoint([x, z], direction, length / 2),
      halfWidth: layout.width / 2 + WALL_THICKNESS_M,
    };
  });
  const stairs = halls.flatMap((hall, i) => findStairStrips(hall, streetLevelEdgesByStation()[i]));
  return [...pierRows, ...halls, ...stairs];
}

/** Returns the strips covered by the stairs on both sides of a station's hall. */
function findStairStrips(hall: MetroStrip, structureEdges: readonly { points: Polyline }[]): MetroStrip[] {
  const { from, to, halfWidth } = hall;
  const structurePoints = structureEdges.flatMap(({ points }) => points);
  const stairsOnRight = findStairsOnRight(planLine(from, to), halfWidth, structurePoints);
  const stairsOnLeft = findStairsOnRight(planLine(to, from), halfWidth, structurePoints);
  return [stairsOnRight, stairsOnLeft].filter((strip) => strip !== undefined);
}

/** Returns the strip that a station's stairs cover to the right of its hall, or undefined if there are none there. */
function findStairsOnRight(hall: PlanLine, hallHalfWidth: number, structurePoints: Polyline): MetroStrip | undefined {
  const stairPoints = structurePoints.map(hall.toLocal).filter(([, right]) => right > hallHalfWidth);
  if (stairPoints.length === 0) return undefined;
  const [minAlong, maxAlong, , maxRight] = boundsOf(stairPoints);
  return {
    from: hall.toWorld(minAlong),
    to: hall.toWorld(maxAlong),
    halfWidth: maxRight + WALL_THICKNESS_M, // from the hall's centre line
    isOneSided: true,
  };
}

/**
 * Returns what the metro occupies at street level: the piers of its viaducts, and the piers, walls and stairs of its
 * stations.
 */
export function metroStreetLevelOutlines(): { points: Polyline }[] {
  const piers = metroTracks()
    .flatMap((track) => buildPiersUnder(createTrackPath(track)))
    .filter(({ position: [, y], size: [, height] }) => y - height / 2 < MAX_STREET_LEVEL_M)
    .map(({ size: [width], position: [x, , z] }) => ({ points: boundsRing(boundsOf([[x, z]], width / 2)) }));
  return [...piers, ...streetLevelEdgesByStation().flat()];
}

/** For each elevated station, the edges of its structure at street level. */
const streetLevelEdgesByStation = once(() => {
  const { trackPair, stations } = elevatedStations();
  const materials = createNetworkMaterials();
  return stations.map((station) => findStreetLevelEdges(buildWenhuStation(station, trackPair, materials)));
});

function findStreetLevelEdges(station: Object3D): { points: Polyline }[] {
  const edges: { points: Polyline }[] = [];
  station.updateMatrixWorld();
  station.traverse((part) => {
    if (!(part instanceof Mesh) || part.name !== 'station-structure') return;
    const { index, attributes } = part.geometry;
    const triangleCorners = Array.from({ length: (index ?? attributes.position).count }, (_, i) =>
      new Vector3().fromBufferAttribute(attributes.position, index?.getX(i) ?? i).applyMatrix4(part.matrixWorld),
    );
    for (let i = 0; i < triangleCorners.length; i += 3) {
      const lowCorners = triangleCorners.slice(i, i + 3).filter(({ y }) => y < MAX_STREET_LEVEL_M);
      if (lowCorners.length > 1) edges.push({ points: lowCorners.map(({ x, z }): PlanPoint => [x, z]) });
    }
  });
  return edges;
}
