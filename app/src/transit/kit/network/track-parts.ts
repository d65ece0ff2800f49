import {
  BoxGeometry,
  BufferGeometry,
  type ColorRepresentation,
  Float32BufferAttribute,
  Group,
  InstancedMesh,
  LineSegments,
  type Material,
  MathUtils,
  Mesh,
  Object3D,
} from 'three';
import { Line2 } from 'three/addons/lines/Line2.js';
import { LineGeometry } from 'three/addons/lines/LineGeometry.js';
import { LineMaterial } from 'three/addons/lines/LineMaterial.js';
import { hideBeyond } from '../../../scene/contracts/drawing';
import type { GroundHeight } from '../../../scene/contracts/scene-model';
import type { TrackPoint } from '../network-data';
import { createTrackPath, type TrackPath, type TrackRecord, trackYaw } from '../track-path';
import { type NetworkMaterials, RAIL_OFFSET_M, seeThrough } from './materials';
import { plainColour } from './still-batches';
import { buildTrackRibbon } from './track-ribbon';
import { GHOST_ORDER } from './underground-view';

/** A box of a viaduct's supports: its size and its middle. */
export type Pier = { size: TrackPoint; position: TrackPoint; yaw?: number };
/** A column that ends so far `below` the track, and a cap across it. */
type PierShape = { width: number; below: number; cap?: { size: TrackPoint; below: number } };

export const PIER_SPACING_M = 42;
const VIADUCT_PIER: PierShape = { width: 2.1, below: 0.65, cap: { size: [2.5, 0.7, 4.7], below: 0.55 } };
const SIDING_PIER: PierShape = { width: 1.6, below: 0.65 };
export const SIDING_PIERS_FROM_M = 10;
const VIADUCT_FROM_M = 2;
/** Across the track, and up from it. */
const TUNNEL_PROFILE = [
  [-2.5, 0],
  [-2.5, 4.3],
  [-1.7, 5.1],
  [1.7, 5.1],
  [2.5, 4.3],
  [2.5, 0],
];
const SEEN_M = { rail: 1200, piers: 2500 };
const FAR_LINE = { liftM: 12, widthPx: 2.5 };
const INNER_TRACK = { leavesOverM: 140, stepM: 2 };

/** A path whose heights were given above the local ground. What is underground is judged before it is lifted. */
export function layOnTerrain<Source extends TrackRecord>(
  track: Source,
  terrainHeight: GroundHeight,
): TrackPath<Source> {
  const points = track.points.map(([x, y, z]): TrackPoint => [x, y + terrainHeight(x, z), z]);
  return { ...createTrackPath({ ...track, points }), isUnderground: createTrackPath(track).isUnderground };
}

export function namedMesh(name: string, geometry: BufferGeometry, material: Material, renderOrder = 0): Mesh {
  return Object.assign(new Mesh(geometry, material), { name, renderOrder });
}

/** Seen from afar a rail is much narrower than a pixel. */
export const railMesh = (name: string, geometry: BufferGeometry, material: Material): Mesh =>
  hideBeyond(SEEN_M.rail, namedMesh(name, geometry, material));

/** The bed with its sleepers, and two rails. */
export function buildRails(
  path: TrackPath,
  { bed, rail }: { bed: Material; rail: Material },
  { width = 4.1, lift = -0.12 } = {},
): Mesh[] {
  return [
    namedMesh('Track bed', buildTrackRibbon(path, width, 0, lift), bed),
    ...[-1, 1].map((side) => railMesh('Rail', buildTrackRibbon(path, 0.09, side * RAIL_OFFSET_M, 0.1), rail)),
  ];
}

function pierPlaces(path: TrackPath, first = 0): number[] {
  const [start, end] = path.visible_range ?? [0, path.length];
  const count = Math.max(0, Math.ceil((end - start - first) / PIER_SPACING_M));
  return Array.from({ length: count }, (_, i) => start + first + i * PIER_SPACING_M);
}

function heightAbove(terrainHeight: GroundHeight, [x, y, z]: TrackPoint): number {
  return y - terrainHeight(x, z);
}

/** What stands from the ground up to a track, or `aside` of it to its right. None where there is no room for it. */
export function pierAt(path: TrackPath, distance: number, groundAt: GroundHeight, shape: PierShape, aside = 0): Pier[] {
  const { width, below, cap } = shape;
  const [middleX, y, middleZ] = path.sample(distance);
  const yaw = trackYaw(path, distance);
  const [x, z] = [middleX + aside * Math.sin(yaw), middleZ + aside * Math.cos(yaw)];
  const ground = groundAt(middleX, middleZ);
  const height = y - below - ground;
  if (height <= 0) return [];
  const column: Pier = { size: [width, height, width], position: [x, ground + height / 2, z], yaw };
  return cap ? [column, { size: cap.size, position: [x, y - cap.below, z], yaw }] : [column];
}

/** The beam under a track and its supports, wherever it stands clear of the ground; `fromM` is for the beam alone. */
export function buildViaduct(
  path: TrackPath,
  terrainHeight: GroundHeight,
  { width = 4.3, depth = 0.7, fromM = VIADUCT_FROM_M } = {},
) {
  const isRaised = (distance: number, min = VIADUCT_FROM_M) => heightAbove(terrainHeight, path.sample(distance)) > min;
  const beam = buildTrackRibbon(path, width, 0, -0.13, false, depth, (distance) => isRaised(distance, fromM));
  const supports = (path.piers ?? pierPlaces(path))
    .filter((distance) => isRaised(distance))
    .flatMap((distance) => pierAt(path, distance, terrainHeight, VIADUCT_PIER));
  return { beam, supports };
}

/** The tunnel as the underground view shows it: its floor, and a ring now and then. */
export function buildTunnelGhost(
  path: TrackPath,
  { ghost, tunnelRing }: Pick<NetworkMaterials, 'ghost' | 'tunnelRing'>,
): Object3D[] {
  const corners = pierPlaces(path)
    .filter(path.isUnderground)
    .flatMap((distance) => {
      const [x, y, z] = path.sample(distance);
      const yaw = trackYaw(path, distance);
      const ring = TUNNEL_PROFILE.map(([side, up]) => [x + side * Math.sin(yaw), y + up, z + side * Math.cos(yaw)]);
      return ring.slice(1).flatMap((corner, i) => [...ring[i], ...corner]);
    });
  const lines = new BufferGeometry().setAttribute('position', new Float32BufferAttribute(corners, 3));
  return [
    namedMesh('Tunnel floor', buildTrackRibbon(path, 4.5, 0, 0.08, true), ghost, GHOST_ORDER.track),
    Object.assign(new LineSegments(lines, tunnelRing), { name: 'Tunnel rings' }),
  ];
}

export function buildSiding(name: string, path: TrackPath, materials: NetworkMaterials, terrainHeight: GroundHeight) {
  const group = new Group().add(
    ...buildRails(path, materials),
    namedMesh('Siding deck', buildTrackRibbon(path, 4.3, 0, -0.13, false, 0.52), materials.concrete),
  );
  group.name = name;
  const piers = (path.piers ?? pierPlaces(path, SIDING_PIERS_FROM_M)).flatMap((distance) =>
    pierAt(path, distance, terrainHeight, SIDING_PIER),
  );
  return { group, piers };
}

/** A track that leaves the main one before a station, runs `shift` metres to its right, and joins it again. */
export function buildInnerTrack(
  main: TrackPath,
  centre: number,
  stationLength: number,
  shift: number,
  materials: NetworkMaterials,
) {
  const reach = stationLength / 2 + INNER_TRACK.leavesOverM;
  const points: TrackPoint[] = [];
  for (let offset = -reach; offset <= reach; offset += INNER_TRACK.stepM) {
    const [x, y, z] = main.sample(centre + offset);
    const yaw = trackYaw(main, centre + offset);
    const aside = shift * MathUtils.smoothstep(reach - Math.abs(offset), 0, INNER_TRACK.leavesOverM);
    points.push([x + aside * Math.sin(yaw), y, z + aside * Math.cos(yaw)]);
  }
  const group = new Group().add(...buildRails(createTrackPath({ points }), materials, { width: 3.1, lift: -0.1 }));
  group.name = 'A14 illustrative inner track';
  const ghost = group.clone();
  for (const part of ghost.children as Mesh[]) {
    const isBed = part.material === materials.bed;
    part.material = plainColour(isBed ? seeThrough(0x143c48, 0.4) : seeThrough(0xa4d9df, 0.85));
    part.renderOrder = GHOST_ORDER.track;
  }
  return { group, ghost };
}

export function instancePiers(piers: readonly Pier[], material: Material): InstancedMesh {
  const mesh = new InstancedMesh(new BoxGeometry(), material, piers.length);
  mesh.name = 'Viaduct piers';
  hideBeyond(SEEN_M.piers, mesh);
  const box = new Object3D();
  piers.forEach(({ size, position, yaw = 0 }, i) => {
    box.position.fromArray(position);
    box.scale.fromArray(size);
    box.rotation.y = yaw;
    box.updateMatrix();
    mesh.setMatrixAt(i, box.matrix);
  });
  return mesh;
}

/** From kilometres away a track is narrower than a pixel: this line stands for it then. It starts hidden. */
export function buildFarLine(
  path: TrackPath,
  color: ColorRepresentation,
  terrainHeight: GroundHeight = () => 0,
): Object3D {
  const [start, end] = path.visible_range ?? [0, path.length];
  const corners = path.points
    .filter((_, i) => path.distances[i] >= start && path.distances[i] <= end)
    .flatMap(([x, y, z]) => [x, Math.max(y, terrainHeight(x, z)) + FAR_LINE.liftM, z]);
  // From so far away depth is too coarse to keep it above the ground.
  const paint = new LineMaterial({
    color,
    linewidth: FAR_LINE.widthPx,
    depthTest: false,
    transparent: true,
    toneMapped: false,
  });
  const line = new Line2(new LineGeometry().setPositions(corners), paint);
  return Object.assign(line, { name: 'Line from afar', visible: false });
}

export function namedGroup(name: string, userData: Object3D['userData'] = {}): Group {
  return Object.assign(new Group(), { name, userData });
}

/** A box by its size and its middle. */
export function namedBox(name: string, size: TrackPoint, middle: TrackPoint, material: Material, yaw = 0): Mesh {
  const box = namedMesh(name, new BoxGeometry(...size), material);
  box.position.fromArray(middle);
  box.rotation.y = yaw;
  return box;
}

/** Whether a city's far lines show: once the user asked for the whole network, until the camera comes down again. */
export function createFarView(aboveM: number) {
  let isAsked = false;
  let isHigh = false;
  return {
    ask(): void {
      isAsked = true;
      isHigh = false; // the camera may still be on its way up
    },
    isShown(cameraY: number): boolean {
      if (isHigh && cameraY <= aboveM) isAsked = false;
      isHigh = cameraY > aboveM;
      return isAsked && isHigh;
    },
  };
}
