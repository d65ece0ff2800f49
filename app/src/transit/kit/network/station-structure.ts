/*
 * Builds a simplified station out of boxes in the station's own frame. It first derives the
 * terrain height, the concourse height and the paints, and puts them into one `StationSite` that
 * the functions for the single parts read. These add their boxes to the shared `shapes`, which are
 * turned into meshes at the end. The passage to the high-speed station is a separate group, added
 * to the station afterwards.
 */
import { BoxGeometry, Group, type Material, Mesh, type Object3D, Vector3 } from 'three';
import { rangeInclusive } from '../../../core/plan';
import { createMergedShapes } from '../../../scene/blocks/geometry/merged-shapes';
import type { GroundHeight } from '../../../scene/contracts/scene-model';
import type { MetroStation } from '../network-data';
import { matte } from './materials';
import type { PlatformLayout } from './platform-layout';
import { addRoofs } from './station-roofs';
import { BOTH_SIDES, isFlatRoof, type StationSite, type StructureMaterials } from './station-site';
import { addStairsAndEntrances } from './station-stairs';
import {
  CONCOURSE_DOORS,
  FACADE_COLOURS,
  GLAZED_BASE_STATION,
  HIGH_SPEED_LINK,
  HIGH_SPEED_STATION,
  NAME_BOARD_COLOUR,
  NAME_BOARDS_M,
} from './station-tables';

const HALF_DECK_M = 0.225;
const HALF_DOOR_M = 2.5;
const PIER_TOP_Y = -0.9;
const PIERS = {
  usual: { everyM: 18, length: 0.75, width: 0.75 },
  highSpeedLink: { everyM: 22, length: 2, width: 1.35 },
};
/** Where the passage to the high-speed station begins and ends, as shares of the distance between the two stations. */
const HIGH_SPEED_PASSAGE = { fromShare: 0.025, toShare: 0.955 };

/** Adds the schematic building of an elevated station to `group`, which must already have its position and rotation. */
export function buildStationStructure(
  group: Object3D,
  { width, platforms }: PlatformLayout,
  { id, structure }: Pick<MetroStation, 'id' | 'structure'>,
  materials: StructureMaterials,
  terrainHeight: GroundHeight = () => 0,
): void {
  if (!structure) return;
  // `ground` and the passage read `group.matrix`, which three.js does not update when position or
  // rotation is set. Without this call, they could work with an outdated placement.
  group.updateMatrix();
  // Takes a point of the station's frame to the scene, looks up the terrain there, and returns the
  // height relative to the rails.
  function ground(x: number, z: number): number {
    const scenePoint = new Vector3(x, 0, z).applyMatrix4(group.matrix);
    return terrainHeight(scenePoint.x, scenePoint.z) - group.position.y;
  }
  const groundY = ground(0, 0);
  const door = CONCOURSE_DOORS[id];
  // The concourse slab is centred on this height, so half its thickness is added to rest its
  // underside on the ground. At a door, the ground at that wall counts. Elsewhere, the slab may
  // hang higher but not lower: with the ground at −6 and an offset of −7, the result is −5.775.
  const concourseY = door
    ? ground(door.x, door.side * (width / 2 - 0.8)) + HALF_DECK_M
    : Math.max(structure.concourse_offset ?? groundY, groundY + HALF_DECK_M);
  const facadeColour = FACADE_COLOURS[structure.facade ?? ''];
  const paint = { ...materials, facade: facadeColour === undefined ? materials.accent : matte(facadeColour) };
  const shapes = createMergedShapes(group);
  const site: StationSite = {
    id,
    structure,
    length: structure.length,
    width,
    platforms,
    concourseY,
    ground,
    shapes,
    paint,
  };

  addPiers(site);
  // A concourse near or above the rails gets no hall of its own here, but `concourseY` still sets
  // the heights of the stairs.
  if (concourseY < -0.5) addConcourse(site);
  if (id === GLAZED_BASE_STATION) addGlazedBase(site, groundY + 0.18);
  addRoofs(site);
  addFootbridge(site);
  addStairsAndEntrances(site);
  // This must follow the calls that add shapes, so that the name and the settings reach all of the
  // merged meshes.
  for (const mesh of shapes.finish()) {
    mesh.name = 'station-structure';
    mesh.castShadow = false;
    mesh.geometry.deleteAttribute('uv');
  }
  if (structure.connection === HIGH_SPEED_LINK)
    group.add(buildPassageToHighSpeedStation(group, groundY, materials.concrete));
  group.userData['structure'] = { ...structure, groundY };
}

function addPiers({ structure, length, width, ground, shapes, paint }: StationSite): void {
  const pier = structure.connection === HIGH_SPEED_LINK ? PIERS.highSpeedLink : PIERS.usual;
  for (const x of rangeInclusive(-length / 2 + 5, length / 2, pier.everyM)) {
    for (const side of BOTH_SIDES) {
      const z = side * (width / 2 - 0.8);
      const groundY = ground(x, z);
      const height = PIER_TOP_Y - groundY;
      // No pier stands where the terrain reaches `PIER_TOP_Y`. With the ground at −6.9, the pier
      // is 6 m high and its centre is at −3.9.
      if (height > 0) shapes.box(pier.length, height, pier.width, x, (PIER_TOP_Y + groundY) / 2, z, paint.concrete);
    }
  }
}

function addConcourse({ id, structure, length, width, concourseY, shapes, paint }: StationSite): void {
  shapes.box(0.78 * length, 2 * HALF_DECK_M, width - 1, 0, concourseY, 0, paint.concrete);
  const hasFacadePanels = structure.roof === 'offset-wings' || isFlatRoof(structure.roof);
  for (const side of BOTH_SIDES) {
    // `Infinity` stands for no door on this side. The part of a wall before the door then keeps
    // its full length, the part after it vanishes, and no post is skipped.
    const doorX = CONCOURSE_DOORS[id]?.side === side ? CONCOURSE_DOORS[id].x : Infinity;
    function addWall(from: number, to: number, height: number, y: number, z: number, material: Material): void {
      // Splits a wall into the parts before and after the door. With a door at −30, a wall from
      // −37 to 37 becomes −37 to −32.5 and −27.5 to 37. A part that would end before it starts is
      // dropped, as when the door lies outside the wall.
      for (const [a, b] of [
        [from, Math.min(to, doorX - HALF_DOOR_M)],
        [Math.max(from, doorX + HALF_DOOR_M), to],
      ]) {
        if (b > a) shapes.box(b - a, height, 0.16, (a + b) / 2, concourseY + y, z, material);
      }
    }
    const wallZ = side * (width / 2 - 0.8);
    addWall(-0.37 * length, 0.37 * length, 3.5, 1.9, wallZ, paint.glass);
    shapes.box(0.78 * length, 0.5, 0.45, 0, concourseY + 3.7, wallZ, paint.concrete);
    if (!hasFacadePanels) continue;

    // The panels stand 0.18 m outside the glass, which leaves a gap of 2 cm between the two
    // layers, each 0.16 m thick.
    const faceZ = side * (width / 2 - 0.62);
    addWall(-0.41 * length, -0.12 * length, 1.74, 0.97, faceZ, paint.facade);
    addWall(0.12 * length, 0.41 * length, 1.74, 0.97, faceZ, paint.facade);
    for (const x of rangeInclusive(-0.34 * length, 0.38 * length, 4)) {
      if (Math.abs(x - doorX) > HALF_DOOR_M)
        shapes.box(0.105, 3.1, 0.16, x, concourseY + 1.9, faceZ + side * 0.04, paint.roof);
    }
    const boardLength = NAME_BOARDS_M[structure.facade ?? ''];
    if (boardLength)
      shapes.box(boardLength, 0.19, 3.8, 2, concourseY + 3.34, faceZ + side * 1.95, matte(NAME_BOARD_COLOUR, 0.7));
  }
}

function addGlazedBase({ length, width, shapes, paint }: StationSite, groundY: number): void {
  const topY = -1.3;
  // From here on, the height of the glass is positive.
  if (groundY >= topY) return;
  const height = topY - groundY;
  const centreY = (topY + groundY) / 2;
  shapes.box(0.96 * length, 0.5, width + 1, 0, topY, 0, paint.concrete);
  for (const side of BOTH_SIDES) {
    const z = (side * width) / 2;
    shapes.box(0.93 * length, height, 0.16, 0, centreY, z, paint.glass);
    for (const x of rangeInclusive(-0.465 * length, 0.465 * length, 4))
      shapes.box(0.14, height, 0.26, x, centreY, z, paint.roof);
    shapes.box(0.93 * length, 0.92, 0.33, 0, topY - 0.71, z + side * 0.1, paint.accent);
  }
}

function addFootbridge({ structure: { overpass_offset: y }, length, width, shapes, paint }: StationSite): void {
  // Only a missing offset means that there is no footbridge; 0 is a valid height.
  if (y === undefined) return;
  const x = -0.22 * length;
  shapes.box(7, 0.4, width, x, y, 0, paint.concrete);
  for (const end of BOTH_SIDES) shapes.box(0.12, 2.3, width, x + end * 3.4, y + 1.35, 0, paint.glass);
  shapes.box(8, 0.25, width + 1, x, y + 2.7, 0, paint.roof);
}

function buildPassageToHighSpeedStation(station: Object3D, groundY: number, concrete: Material): Group {
  // The slab becomes a child of the station, so the scene position of the other station is
  // converted to this frame. The station's matrix must be up to date.
  const sceneToStation = station.matrix.clone().invert();
  const { x, z } = new Vector3(HIGH_SPEED_STATION.x, 0, HIGH_SPEED_STATION.z).applyMatrix4(sceneToStation);
  const { fromShare, toShare } = HIGH_SPEED_PASSAGE;
  // The origin is this station, so shares of x and z are points on the straight line between the
  // two. For a distance of 1000 m, the slab is 930 m long and its middle lies at 490 m.
  const slab = new Mesh(new BoxGeometry((toShare - fromShare) * Math.hypot(x, z), 0.32, 5.3), concrete);
  const middleShare = (fromShare + toShare) / 2;
  slab.position.set(middleShare * x, groundY - 4.6, middleShare * z);
  // A positive turn about y swings +x towards −z, hence the minus sign.
  slab.rotation.y = -Math.atan2(z, x);
  const passage = new Group().add(slab);
  passage.name = 'A18 高鐵轉乘地下連通道';
  passage.userData['underground'] = true;
  return passage;
}
