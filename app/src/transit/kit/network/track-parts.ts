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
import { range } from '../../../core/plan';
import { hideBeyond } from '../../../scene/contracts/drawing';
import type { GroundHeight } from '../../../scene/contracts/scene-model';
import type { TrackPoint } from '../network-data';
import { createTrackPath, type TrackPath, type TrackRecord, trackYaw } from '../track-path';
import { type NetworkMaterials, RAIL_OFFSET_M, translucent } from './materials';
import { markPlainColour } from './still-batches';
import { buildTrackRibbon } from './track-ribbon';
import { XRAY_ORDER } from './underground-view';

/** A box that is part of a viaduct's pier. `position` is its centre. */
export type PierPart = { size: TrackPoint; position: TrackPoint; yaw?: number };
/**
 * A column, and the crossbeam on it (`cap`). Each has its own `belowTrackM`: the distance from the track down to the
 * top of the column, and to the middle of the crossbeam.
 */
type PierShape = { width: number; belowTrackM: number; cap?: { size: TrackPoint; belowTrackM: number } };

export const PIER_SPACING_M = 42;
const VIADUCT_PIER: PierShape = { width: 2.1, belowTrackM: 0.65, cap: { size: [2.5, 0.7, 4.7], belowTrackM: 0.55 } };
const SIDING_PIER: PierShape = { width: 1.6, belowTrackM: 0.65 };
export const FIRST_SIDING_PIER_M = 10;
const MIN_VIADUCT_HEIGHT_M = 2;
/** Cross-section of a tunnel: metres across the track, and above it. */
const TUNNEL_PROFILE = [
  [-2.5, 0],
  [-2.5, 4.3],
  [-1.7, 5.1],
  [1.7, 5.1],
  [2.5, 4.3],
  [2.5, 0],
];
const MAX_VIEW_M = { rail: 1200, piers: 2500 };
const OVERVIEW_LINE = { liftM: 12, widthPx: 2.5 };
const INNER_TRACK = { transitionM: 140, stepM: 2 };

/** Creates the path of a track whose heights are relative to the terrain. Negative heights count as underground. */
export function createPathOnTerrain<Source extends TrackRecord>(
  track: Source,
  terrainHeight: GroundHeight,
): TrackPath<Source> {
  const pathRelativeToTerrain = createTrackPath(track);
  const points = track.points.map(([x, y, z]): TrackPoint => [x, y + terrainHeight(x, z), z]);
  return { ...createTrackPath({ ...track, points }), isUnderground: pathRelativeToTerrain.isUnderground };
}

export function namedMesh(name: string, geometry: BufferGeometry, material: Material, renderOrder = 0): Mesh {
  return Object.assign(new Mesh(geometry, material), { name, renderOrder });
}

/** Creates a rail that is drawn only near the camera. From farther away it is much narrower than a pixel. */
export const railMesh = (name: string, geometry: BufferGeometry, material: Material): Mesh =>
  hideBeyond(MAX_VIEW_M.rail, namedMesh(name, geometry, material));

/** Builds a track bed with its sleepers, and two rails. */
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

function regularDistances(path: TrackPath, first = 0): number[] {
  const [start, end] = path.visible_range ?? [0, path.length];
  return range(start + first, end, PIER_SPACING_M);
}

function heightAboveTerrain(terrainHeight: GroundHeight, [x, y, z]: TrackPoint): number {
  return y - terrainHeight(x, z);
}

/** Builds the pier under a track, or `sideOffset` metres to its right. Returns no boxes where the track is too low. */
export function buildPierParts(
  path: TrackPath,
  distance: number,
  groundAt: GroundHeight,
  shape: PierShape,
  sideOffset = 0,
): PierPart[] {
  const { width, belowTrackM, cap } = shape;
  const [middleX, y, middleZ] = path.sample(distance);
  const yaw = trackYaw(path, distance);
  const x = middleX + sideOffset * Math.sin(yaw);
  const z = middleZ + sideOffset * Math.cos(yaw);
  const ground = groundAt(middleX, middleZ);
  const height = y - belowTrackM - ground;
  if (height <= 0) return [];
  const column: PierPart = { size: [width, height, width], position: [x, ground + height / 2, z], yaw };
  return cap ? [column, { size: cap.size, position: [x, y - cap.belowTrackM, z], yaw }] : [column];
}

/**
 * Builds the beam and the piers under the elevated parts of a track. The beam is left out where the track is lower than
 * `minHeightM`.
 */
export function buildViaduct(
  path: TrackPath,
  terrainHeight: GroundHeight,
  { width = 4.3, depth = 0.7, minHeightM: beamMinHeightM = MIN_VIADUCT_HEIGHT_M } = {},
) {
  const isHigherThan = (minHeightM: number) => (distance: number) =>
    heightAboveTerrain(terrainHeight, path.sample(distance)) > minHeightM;
  const beam = buildTrackRibbon(path, width, 0, -0.13, false, depth, isHigherThan(beamMinHeightM));
  const supports = (path.piers ?? regularDistances(path))
    .filter(isHigherThan(MIN_VIADUCT_HEIGHT_M))
    .flatMap((distance) => buildPierParts(path, distance, terrainHeight, VIADUCT_PIER));
  return { beam, supports };
}

/** Builds a tunnel for the underground view: its floor, and its outline at regular distances. */
export function buildXrayTunnel(
  path: TrackPath,
  { xrayFloor, tunnelRing }: Pick<NetworkMaterials, 'xrayFloor' | 'tunnelRing'>,
): Object3D[] {
  const corners = regularDistances(path)
    .filter(path.isUnderground)
    .flatMap((distance) => {
      const [x, y, z] = path.sample(distance);
      const yaw = trackYaw(path, distance);
      const ring = TUNNEL_PROFILE.map(([side, up]) => [x + side * Math.sin(yaw), y + up, z + side * Math.cos(yaw)]);
      return ring.slice(1).flatMap((corner, i) => [...ring[i], ...corner]);
    });
  const lines = new BufferGeometry().setAttribute('position', new Float32BufferAttribute(corners, 3));
  const undergroundOnly = true;
  const floor = buildTrackRibbon(path, 4.5, 0, 0.08, undergroundOnly);
  return [
    namedMesh('Tunnel floor', floor, xrayFloor, XRAY_ORDER.track),
    Object.assign(new LineSegments(lines, tunnelRing), { name: 'Tunnel rings' }),
  ];
}

export function buildSiding(name: string, path: TrackPath, materials: NetworkMaterials, terrainHeight: GroundHeight) {
  const group = new Group().add(
    ...buildRails(path, materials),
    namedMesh('Siding deck', buildTrackRibbon(path, 4.3, 0, -0.13, false, 0.52), materials.concrete),
  );
  group.name = name;
  const piers = (path.piers ?? regularDistances(path, FIRST_SIDING_PIER_M)).flatMap((distance) =>
    buildPierParts(path, distance, terrainHeight, SIDING_PIER),
  );
  return { group, piers };
}

/**
 * Builds a track that branches off the main track before a station, passes the station `offsetM` metres to the right of
 * the main track, and joins it again.
 */
export function buildInnerTrack(
  main: TrackPath,
  stationDistance: number,
  stationLength: number,
  offsetM: number,
  materials: NetworkMaterials,
) {
  const halfLength = stationLength / 2 + INNER_TRACK.transitionM;
  const points: TrackPoint[] = [];
  for (let along = -halfLength; along <= halfLength; along += INNER_TRACK.stepM) {
    const [x, y, z] = main.sample(stationDistance + along);
    const yaw = trackYaw(main, stationDistance + along);
    const sideOffset = offsetM * MathUtils.smoothstep(halfLength - Math.abs(along), 0, INNER_TRACK.transitionM);
    points.push([x + sideOffset * Math.sin(yaw), y, z + sideOffset * Math.cos(yaw)]);
  }
  const group = new Group().add(...buildRails(createTrackPath({ points }), materials, { width: 3.1, lift: -0.1 }));
  group.name = 'A14 illustrative inner track';
  const xrayCopy = group.clone();
  for (const part of xrayCopy.children as Mesh[]) {
    const isBed = part.material === materials.bed;
    part.material = markPlainColour(isBed ? translucent(0x143c48, 0.4) : translucent(0xa4d9df, 0.85));
    part.renderOrder = XRAY_ORDER.track;
  }
  return { group, xrayCopy };
}

export function createPierInstances(piers: readonly PierPart[], material: Material): InstancedMesh {
  const mesh = new InstancedMesh(new BoxGeometry(), material, piers.length);
  mesh.name = 'Viaduct piers';
  hideBeyond(MAX_VIEW_M.piers, mesh);
  const instance = new Object3D();
  piers.forEach(({ size, position, yaw = 0 }, i) => {
    instance.position.fromArray(position);
    instance.scale.fromArray(size);
    instance.rotation.y = yaw;
    instance.updateMatrix();
    mesh.setMatrixAt(i, instance.matrix);
  });
  return mesh;
}

/** Builds a line that replaces a track in the overview, where the camera is kilometres away. Hidden at first. */
export function buildOverviewLine(
  path: TrackPath,
  color: ColorRepresentation,
  terrainHeight: GroundHeight = () => 0,
): Object3D {
  const [start, end] = path.visible_range ?? [0, path.length];
  const corners = path.points
    .filter((_, i) => path.distances[i] >= start && path.distances[i] <= end)
    .flatMap(([x, y, z]) => [x, Math.max(y, terrainHeight(x, z)) + OVERVIEW_LINE.liftM, z]);
  // No depth test: at this distance, the depth buffer is too coarse to keep the line above the ground.
  const paint = new LineMaterial({
    color,
    linewidth: OVERVIEW_LINE.widthPx,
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

export function namedBox(name: string, size: TrackPoint, middle: TrackPoint, material: Material, yaw = 0): Mesh {
  const box = namedMesh(name, new BoxGeometry(...size), material);
  box.position.fromArray(middle);
  box.rotation.y = yaw;
  return box;
}

/**
 * Decides when the lines are shown that replace the tracks in the overview: from the moment at which the user asks for
 * the overview until the camera descends below `minCameraY`.
 */
export function createOverviewSwitch(minCameraY: number) {
  let isRequested = false;
  let wasHigh = false;
  return {
    request(): void {
      isRequested = true;
      // Otherwise a camera that is already low would seem to have just come down, which cancels the request.
      wasHigh = false;
    },
    /** Returns whether to show the lines in this frame. */
    updateVisibility(cameraY: number): boolean {
      const isHigh = cameraY > minCameraY;
      const hasJustComeDown = wasHigh && !isHigh;
      if (hasJustComeDown) isRequested = false;
      wasHigh = isHigh;
      return isRequested && isHigh;
    },
  };
}
