/*
 * Builds Taipei Main Station in the rectangle fitted to its mapped outline. A chain of functions
 * adds walls, hall, roof, skylight and light strips to one shape collector, which is then finished
 * into meshes. Most parts are placed relative to walls: a block of some share of the building's
 * size yields its sides, and each side positions boxes along itself and outward from itself.
 * Floodlights and plazas are added to the group afterwards, and one lighting level from 0 to 1
 * controls everything that glows.
 */
import { DoubleSide, type Group, MathUtils, type Object3D, SpotLight } from 'three';
import { range } from '../../../core/plan';
import { createMergedShapes, type MergedShapes } from '../../../scene/blocks/geometry/merged-shapes';
import { addGroup } from '../../../scene/blocks/geometry/scene-objects';
import { addFrameGroup, closedRow, columnOfPoints, indices, raiseRow, rectRing, ringAtHeight } from '../landmarks/kit';
import type { CityLandmarkRecord } from '../scene-data';
import { fitMinAreaRectangle } from './min-area-rectangle';
import { addQuadRows, createLightStripMaterial, createMaterial, type Wall, wallsOfBlock } from './solids';
import { buildStationPlazas, type StationPlazaModel } from './station-plazas';

// Sizes of the hall and the roof's two edges as shares of the building's width and depth.
const [HALL_SHARE_OF_BUILDING, EAVE_SCALE, ROOF_TOP_SCALE] = [0.5, 1.075, 0.6];
/**
 * The roof's top lies at 20.7 + 10.2 = 30.9. The parapet, the eave lights and the floodlights use
 * heights of their own that fit these values, so they must be adjusted together.
 */
const ROOF = { eavesY: 20.7, riseM: 10.2 };
const SKYLIGHT = { eave: 27, ridge: 29 };
const FLOOR_TILE_M = 7;
const STRUT_SIDES = 5;
/**
 * The cone is the half angle in radians, which three.js limits to π/2.
 */
const FLOODLIGHT = { color: 0xffd69a, intensity: 14_000, rangeM: 160, coneRad: 1.2 };
/**
 * Emissive intensity at full level. Each key must name a material in `createMaterials`, because
 * `setLighting` looks it up by that name.
 */
const GLOW = { roof: 0.09, ivory: 0.12, stone: 0.05, windows: 0.15, skylight: 0.3 };

export type TaipeiMainStation = Group & {
  plaza: StationPlazaModel;
  floodlights: Group;
  setLighting(level: number): void;
};

const createMaterials = () => ({
  stone: createMaterial('Taipei station warm stone', 0xbeb8a6, 0.85, { emissive: 0xceb996 }),
  ivory: createMaterial('Taipei station ivory cornices', 0xe5e2d6, 0.75, { emissive: 0xffd89b }),
  roof: createMaterial('Taipei station terracotta roof', 0xb23c23, 0.85, { emissive: 0xff8431, side: DoubleSide }),
  windows: createMaterial('Taipei station gridded windows', 0x354955, 0.5, { metalness: 0.05, emissive: 0xffcf85 }),
  skylight: createMaterial('Taipei station blue translucent skylight', 0x699db9, 0.2, {
    metalness: 0.06,
    emissive: 0xffdc9b,
    side: DoubleSide,
    transparent: true,
    opacity: 0.62,
    depthWrite: false,
  }),
  steel: createMaterial('Taipei station skylight steel', 0x8a9395, 0.6),
  paleTiles: createMaterial('Taipei station pale hall tiles', 0xd2cbb7, 0.7),
  darkTiles: createMaterial('Taipei station dark hall tiles', 0x3c3c39, 0.7),
  uplights: createLightStripMaterial('Taipei station eave uplights', 0xffd298),
});

type Station = { shapes: MergedShapes; materials: ReturnType<typeof createMaterials>; width: number; depth: number };

/** Builds the station: four wings around a glazed hall, under a curved roof that is open in the middle. */
export function buildTaipeiMainStation(
  parent: Object3D,
  { points = [] }: CityLandmarkRecord,
  ground = 0,
): TaipeiMainStation {
  const frame = fitMinAreaRectangle(points);
  const { width, depth } = frame;
  const group = addFrameGroup(parent, frame, ground, 'Taipei Main Station · aligned covered main hall roof');
  group.userData = {
    frame,
    architecturalEstimate: true,
    roofType: 'curved terracotta hip around recessed glazed atrium',
    skylight: { width: HALL_SHARE_OF_BUILDING * width, depth: HALL_SHARE_OF_BUILDING * depth, ...SKYLIGHT },
    sources: [
      'OSM way 23641610',
      'TRA Magnificent 2016',
      'RB Taipei underground construction record',
      'exterior and interior photographs',
    ],
  };
  const materials = createMaterials();
  const station = { shapes: createMergedShapes(group), materials, width, depth };
  // All these functions add to the same collector, so they have to run before `finish()` below.
  for (const add of [addBaseAndWalls, addHall, addRoof, addSkylight, addUplights]) add(station);
  for (const mesh of station.shapes.finish()) {
    // Meshes are recognised by their material, which is why each kind of surface needs a material
    // object of its own.
    if (mesh.material === materials.roof) mesh.name = 'Curved terracotta hipped roof';
    if (mesh.material === materials.skylight) mesh.name = 'Glazed central concourse skylight';
    mesh.receiveShadow = mesh.material !== materials.uplights;
  }
  const floodlights = addFloodlights(group, station);
  const plaza = buildStationPlazas(group);

  function setLighting(level: number): void {
    // Levels outside 0 to 1 are clamped, so the glow can't exceed the values in the tables.
    const lit = MathUtils.clamp(level, 0, 1);
    for (const [name, glow] of Object.entries(GLOW))
      materials[name as keyof typeof GLOW].emissiveIntensity = glow * lit;
    materials.uplights.opacity = 0.85 * lit;
    plaza.lighting({ street: lit });
    // Hidden lights drop out of the scene's light count, so they cost nothing in the shaders by
    // day.
    floodlights.group.visible = lit > 0.001;
    for (const light of floodlights.lights) light.intensity = FLOODLIGHT.intensity * lit;
  }
  // The spotlights are created at full intensity, so this call is what makes the station start
  // unlit.
  setLighting(0);
  // The extra members are put on the group itself, so the result can be used as an ordinary scene
  // object too.
  return Object.assign(group, { plaza, floodlights: floodlights.group, setLighting });
}

function addBaseAndWalls(station: Station): void {
  const { shapes, materials, width, depth } = station;
  shapes.box(width, 0.24, depth, 0, 0.12, 0, materials.stone);
  for (const wall of wallsOfBlock(shapes, width, depth)) {
    addWing(station, wall);
    addFacade(station, wall);
  }
}

/**
 * Adds the wing between the hall and one outer wall. Wings along z run the building's full length, corners included;
 * those along x are only as long as the hall.
 */
function addWing({ materials, width, depth }: Station, { runsAlongX, length, box }: Wall): void {
  // For a building of 120 by 100 m, the wings along x are 60 m long and 25 m deep, and those along
  // z are 100 m long and 30 m deep. Together they surround the hall of 60 by 50 m without
  // overlapping at the corners.
  const wingLength = runsAlongX ? HALL_SHARE_OF_BUILDING * length : length;
  const sizeBehindWall = runsAlongX ? depth : width; // from this wall to the opposite one
  const wingDepth = ((1 - HALL_SHARE_OF_BUILDING) * sizeBehindWall) / 2;
  // The wing begins at y = 6.9, above the ground floor, which `addFacade` fills with pillars and
  // glass.
  box(0, 13.2, -wingDepth / 2, wingLength, 12.6, wingDepth, materials.stone);
}

function addFacade({ materials: { stone, ivory, windows } }: Station, { length, box }: Wall): void {
  // Each band of windows is one long pane, and the horizontal bars and vertical posts in front of
  // it create the grid. The cornices at 8.3, 13.2 and 18.7 lie below, between and above the two
  // bands.
  for (const y of [10.5, 15.5]) {
    box(0, y, 0.08, length - 2, 3.6, 0.14, windows);
    for (const barY of [y - 0.9, y + 0.9]) box(0, barY, 0.22, length - 2, 0.16, 0.3, ivory);
    for (const along of range(1 - length / 2, length / 2, 2.3)) box(along, y, 0.21, 0.24, 3.7, 0.28, ivory);
  }
  for (const y of [8.3, 13.2, 18.7]) box(0, y, 0.3, length + 1, 0.8, 1.2, ivory);
  // The pillars stand near the outer wall, and the glass of the ground floor lies 4 m behind it,
  // which leaves a covered passage around the building.
  for (const along of range(3 - length / 2, length / 2, 7.6)) box(along, 4.2, -0.8, 1.25, 8.4, 1.8, stone);
  box(0, 3.8, -4, 0.94 * length, 6, 0.18, windows);
}

function addHall(station: Station): void {
  const { shapes, materials, width, depth } = station;
  // The hall is treated as a smaller block whose outward direction points into the wings. The
  // windows therefore have a negative distance, which puts them on the side that faces the hall.
  for (const { length, box } of wallsOfBlock(shapes, HALL_SHARE_OF_BUILDING * width, HALL_SHARE_OF_BUILDING * depth)) {
    box(0, 13.8, 0.08, length, 19, 0.18, materials.stone);
    for (const y of [9, 12.4, 15.8, 19.2, 22.6]) {
      for (const along of range(2 - length / 2, length / 2, 3.4))
        box(along, y, -0.08, 2.3, 2.3, 0.08, materials.windows);
    }
  }
  addChequeredFloor(station);
}

function addChequeredFloor({ shapes, materials, width, depth }: Station): void {
  const [right, front] = [(HALL_SHARE_OF_BUILDING * width) / 2, (HALL_SHARE_OF_BUILDING * depth) / 2];
  for (const [column, x] of range(-right, right, FLOOR_TILE_M).entries()) {
    for (const [row, z] of range(-front, front, FLOOR_TILE_M).entries()) {
      // Tiles at the far edges are cut to fit. In a hall 60 m wide, the last column starts at x =
      // 26 and is 4 m wide instead of 7.
      const [tileWidth, tileDepth] = [Math.min(FLOOR_TILE_M, right - x), Math.min(FLOOR_TILE_M, front - z)];
      // Neighbours differ by one in column or row, so the parity of the sum alternates the colours
      // in both directions.
      const material = (column + row) % 2 === 1 ? materials.darkTiles : materials.paleTiles;
      // The tile's underside is 1 cm above the top of the base slab, so the two surfaces never
      // coincide.
      shapes.box(tileWidth, 0.04, tileDepth, x + tileWidth / 2, 0.27, z + tileDepth / 2, material);
    }
  }
}

function addRoof(station: Station): void {
  const { shapes, materials, width, depth } = station;
  // The exponent makes the roof shallow at the eaves and steep near the top. Halfway in, the scale
  // is 0.84 but the roof has risen by just 1.8 of its 10.2 m.
  const sections = indices(11).map((i) => ({
    scale: MathUtils.lerp(EAVE_SCALE, ROOF_TOP_SCALE, i / 10),
    y: ROOF.eavesY + ROOF.riseM * (i / 10) ** 2.5,
  }));
  const rows = sections.map(({ scale, y }) => ringAtHeight(rectRing(width, depth), y, scale));
  addQuadRows(shapes, rows.map(closedRow), materials.roof);
  const [eaves, roofTop] = [sections[0], sections[10]];
  for (const { scale, y } of [eaves, roofTop]) addRoofEdge(station, scale, { y: y + 0.3, height: 1, thickness: 0.8 });
  for (const corner of indices(4)) {
    // Takes the same corner from every ring, which gives the line of a hip from the eaves to the
    // top. The lift keeps the ribs visible above the roof's surface.
    const hip = raiseRow(columnOfPoints(rows, corner), 0.2);
    for (let i = 1; i < hip.length; i++) shapes.strut(hip[i - 1], hip[i], 0.22, materials.ivory, STRUT_SIDES);
  }
  // The parapet spans y = 30.9 to 32.5, so it stands exactly on the roof's top edge.
  const parapet = { y: 31.7, height: 1.6, thickness: 1.1 };
  addRoofEdge(station, ROOF_TOP_SCALE, parapet);
}

/** Adds an ivory edge around the roof. `scale` is the roof's size at this height, as a share of the station's size. */
function addRoofEdge(
  { shapes, materials, width, depth }: Station,
  scale: number,
  { y, height, thickness }: { y: number; height: number; thickness: number },
): void {
  // The extra metre makes the pieces of adjacent sides overlap at the corners.
  for (const { length, box } of wallsOfBlock(shapes, scale * width, scale * depth))
    box(0, y, 0, length + 1, height, thickness, materials.ivory);
}

function addSkylight({ shapes, materials: { skylight, steel, ivory }, width, depth }: Station): void {
  const [halfW, halfD] = [(HALL_SHARE_OF_BUILDING * width) / 2, (HALL_SHARE_OF_BUILDING * depth) / 2];
  // The glass is a gable whose ridge runs along z at x = 0. With a half width of 30 m, a point at
  // x = 15 lies at y = 28, midway between ridge and eave. `lift` moves the bars off the glass.
  const pointOnGlass = (x: number, z: number, lift = 0) =>
    [x, MathUtils.lerp(SKYLIGHT.ridge, SKYLIGHT.eave, Math.abs(x) / halfW) + lift, z] as const;
  addQuadRows(
    shapes,
    [halfD, -halfD].map((z) => [halfW, 0, -halfW].map((x) => pointOnGlass(x, z))),
    skylight,
  );
  // The added 0.1 lets a bar that falls on the far edge be included, since the range would
  // otherwise stop before it.
  for (const x of range(-halfW, halfW + 0.1, 2.5))
    shapes.strut(pointOnGlass(x, -halfD, 0.06), pointOnGlass(x, halfD, 0.06), 0.065, steel, STRUT_SIDES);
  for (const eave of [-halfW, halfW]) {
    for (const z of range(-halfD, halfD + 0.1, 3.1))
      shapes.strut(pointOnGlass(0, z, 0.07), pointOnGlass(eave, z, 0.07), 0.065, steel, STRUT_SIDES);
    // Heavier beams lie below the glass. Steps of 0.4 times half the depth place six of them, from
    // one end of the hall to the other.
    for (const z of range(-halfD, halfD + 0.1, 0.4 * halfD))
      shapes.strut(pointOnGlass(0, z, -0.25), pointOnGlass(eave, z, -0.25), 0.4, ivory, STRUT_SIDES);
  }
}

/** Adds a strip of light under the eaves, and three lamps on each wall. */
function addUplights({ shapes, materials: { uplights }, width, depth }: Station): void {
  const walls = wallsOfBlock(shapes, width, depth);
  const eaves = wallsOfBlock(shapes, EAVE_SCALE * width, EAVE_SCALE * depth);
  // Relies on both blocks listing their sides in the same order. The strip is 1.055 times the
  // wall's length while the eaves are 1.075 times, so it ends just before the corners.
  for (const [side, { box }] of eaves.entries()) box(0, 20.65, 0, 1.055 * walls[side].length, 0.14, 0.32, uplights);
  for (const { length, box } of walls) {
    for (const share of [-0.34, 0, 0.34]) box(share * length, 19.65, 2, 0.7, 0.25, 0.8, uplights);
  }
}

/**
 * Adds spot lights. `runtimeLighting` marks them, so that the scene compiles its shader programs in advance for both
 * states, with and without them.
 */
function addFloodlights(parent: Object3D, { shapes, width, depth }: Station) {
  const group = addGroup(parent, 'Taipei station warm roof floodlights');
  group.userData.runtimeLighting = true;
  // The blocks here supply positions only; no boxes are added, so this may run after the shapes
  // are finished.
  const tops = wallsOfBlock(shapes, ROOF_TOP_SCALE * width, ROOF_TOP_SCALE * depth);
  const lights = wallsOfBlock(shapes, EAVE_SCALE * width, EAVE_SCALE * depth).map(({ point }, side) => {
    const light = new SpotLight(FLOODLIGHT.color, FLOODLIGHT.intensity, FLOODLIGHT.rangeM, FLOODLIGHT.coneRad, 1, 2);
    // Each light hangs 25 m out from the middle of an eave and aims at the roof's top edge on the
    // same side.
    light.position.set(...point(0, 27, 25));
    light.target.position.set(...tops[side].point(0, 30, 0));
    // The target has to be in the scene graph too. Otherwise three.js wouldn't update its world
    // matrix, and the light wouldn't follow the station's position and rotation.
    group.add(light, light.target);
    return light;
  });
  return { group, lights };
}
