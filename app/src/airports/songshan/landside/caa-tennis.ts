/*
 * Draws either an office block or a pair of roofed tennis courts, chosen by the feature's id. The
 * office raises its mapped outline to a solid, dresses the front walls through `wallEdges`, and
 * then mounts emblems and lettering on chosen edges. The roof house, the flag, the entrance and
 * the courts stand at fixed scene coordinates, so they don't follow a changed outline. Most small
 * parts go into merged shapes, which are finished once, after the last part has been added.
 */
import {
  BufferGeometry,
  CircleGeometry,
  DoubleSide,
  Group,
  LineBasicMaterial,
  LineSegments,
  type Material,
  Mesh,
  MeshBasicMaterial,
  MeshStandardMaterial,
  type Object3D,
  PlaneGeometry,
  TorusGeometry,
  Vector3,
} from 'three';
import { type Polyline, range, rangeInclusive, segmentsOf } from '../../../core/plan';
import {
  createMergedShapes,
  type FaceOutline,
  type MergedShapes,
  type Point,
} from '../../../scene/blocks/geometry/merged-shapes';
import { paintTexture } from '../../../scene/blocks/geometry/painted-texture';
import { BOTH_SIDES } from '../../../scene/blocks/geometry/scene-objects';
import type { SceneFeature } from '../../../scene/contracts/scene-data';
import type { SongshanBuildTools } from '../build-tools';
import { type WallEdge, wallEdges } from '../edges';
import { createMaterials } from '../palette';

const OFFICE = {
  wall: { name: 'CAA opaque unlit wall', color: 0xb0c1c6, roughness: 0.78 },
  glazing: { name: 'CAA front glazing', color: 0x719e9d, metalness: 0.16, roughness: 0.35 },
  fin: { color: 0xd6ddd8, roughness: 0.82 },
  blue: { color: 0x316f9d, roughness: 0.6 },
  light: { color: 0xc6e2e8, roughness: 0.7 },
};
/**
 * The vault is a bare surface without thickness. It needs both sides drawn, or it would vanish
 * when seen from below.
 */
const COURTS = {
  court: { color: 0xaa6248, roughness: 1 },
  vault: { color: 0xaeb5b2, metalness: 0.45, roughness: 0.6, side: DoubleSide },
};
/** Edges of the office's outline, by their index. The first `frontCount` edges are its front. */
const EDGES = { frontCount: 9, emblems: [9, 20], lettering: 4 };
/**
 * Front edges shorter than this stay plain wall, without glazing, bands or fins.
 */
const MIN_FRONT_M = 5;
const OFFICE_M = 12;
const VAULT_STEPS = 32;
// biome-ignore format: an outline
const EMBLEM_BIRD: FaceOutline = [
  [-1.4, -0.15], [0.1, 0.35], [0.8, 1], [0.45, 0.05], [1.5, -0.35], [0.25, -0.2], [-0.6, -1.1], [-0.45, -0.25],
];

/** Builds the office of the civil aviation administration, or the covered tennis courts beside it. */
export function buildCaaTennis(group: Object3D, { id, points = [] }: SceneFeature, tools: SongshanBuildTools): void {
  if (id === 'CAA') buildOffice(group, points, tools);
  else buildCourts(group, tools);
}

function buildOffice(group: Object3D, outline: Polyline, { box, polygon, mats }: SongshanBuildTools): void {
  const { wall, glazing, fin, blue, light } = createMaterials(OFFICE);
  const shapes = createMergedShapes(group);
  group.userData.photoReference = 'Facade photographs; dimensions estimated';
  group.add(polygon(outline, wall, OFFICE_M), polygon(outline, mats.roof, 0.32, OFFICE_M));

  const edges = wallEdges(outline);
  for (const { length, yaw, at } of edges.slice(0, EDGES.frontCount)) {
    if (length < MIN_FRONT_M) continue;
    // `along` is measured from the edge's start and `out` from the wall's face. Both give the
    // box's middle, as does `y`: the lower glazing, 5.6 m high at y = 4, spans 1.2 to 6.8.
    const addToWall = (size: [number, number, number], along: number, y: number, out: number, material: Material) => {
      const [x, z] = at(along, out);
      shapes.box(...size, x, y, z, material, yaw);
    };
    addToWall([length - 0.25, 5.6, 0.18], length / 2, 4, 0.14, glazing);
    addToWall([length - 0.25, 2.6, 0.18], length / 2, 9, 0.14, glazing);
    // The layers reach out by different amounts: glazing to 0.23 m, these bands to 0.51 m and the
    // fins to 0.6 m. That way each one stands in front of the last, and no faces coincide.
    for (const y of [1.1, 6.95, 10.8, 11.8]) addToWall([length, 0.45, 0.42], length / 2, y, 0.3, wall);
    // A front of 10 m gets fins at 1.4, 4.6 and 7.8 m.
    for (const along of range(1.4, length, 3.2)) {
      addToWall([0.25, 10.4, 0.48], along, 6, 0.36, fin);
      addToWall([0.1, 5.5, 0.14], along, 3.9, 0.47, fin);
    }
  }

  addRoofHouse(shapes, wall, fin);
  const entranceX = -52;
  // Unlike `shapes.box`, this `box` takes the group first and the material before the position.
  // The slab's underside is at 4.5, and the posts reach 4.55, so they end inside it.
  box(group, 16, 0.4, 5, mats.dark, entranceX, 4.7, 853);
  for (const side of BOTH_SIDES) shapes.box(0.35, 4.5, 0.35, entranceX + side * 7, 2.3, 851.5, fin);
  addFlag(shapes, fin);
  shapes.finish();
  // The emblem is built anew for each wall, because a three.js object can have only one parent;
  // adding one emblem twice would move it.
  for (const edgeIndex of EDGES.emblems)
    placeOnWall(group, edges, edgeIndex, 8.8, 0.24, () => buildEmblem(blue, light));
  placeOnWall(group, edges, EDGES.lettering, 11.15, 0.95, buildLettering);
}

/** Adds the small house on the roof, with two drums on top. */
function addRoofHouse({ box, column }: MergedShapes, wall: Material, drum: Material): void {
  // The house starts at 12.05, inside the roof slab that spans 12 to 12.32, so no gap shows under
  // it.
  box(19, 3.3, 10, -52, 13.7, 868, wall);
  for (const x of [-57, -47]) column(x, 15.2, 868, 1.2, 2.6, 2.6, 24, drum);
}

function addFlag({ box }: MergedShapes, pole: Material): void {
  box(0.15, 20, 0.15, -52, 10, 869, pole);
  box(3, 1.8, 0.08, -50.5, 19, 869, new MeshBasicMaterial({ color: 0xb6282f }));
  // The blue field shares the cloth's edge at the pole and lies slightly in front of its −z face,
  // which keeps the two colours from flickering.
  box(1.2, 0.85, 0.1, -51.4, 19.45, 868.94, new MeshBasicMaterial({ color: 0x213d6a }));
}

/** Places an object on the middle of a wall, if the outline has an edge with this index. */
function placeOnWall(
  group: Object3D,
  edges: WallEdge[],
  edgeIndex: number,
  y: number,
  offset: number,
  build: () => Object3D | null,
) {
  // An outline with 12 edges gets the emblem on edge 9 and skips edge 20. An empty outline gets
  // neither emblems nor lettering.
  if (edgeIndex >= edges.length) return;
  const { length, normal, at } = edges[edgeIndex];
  const object = build();
  if (!object) return;
  const [x, z] = at(length / 2, offset);
  object.position.set(x, y, z);
  // The object's front faces +z before it is turned. A normal of [0, 1] gives no turn, and [1, 0]
  // a quarter turn towards +x.
  object.rotation.y = Math.atan2(...normal);
  object.userData.facadeMount = { edge: edgeIndex, normal, offset };
  group.add(object);
}

function buildEmblem(blue: Material, light: MeshStandardMaterial): Group {
  const emblem = new Group();
  emblem.name = 'CAA blue circular globe emblem · illustrative';
  const shapes = createMergedShapes(emblem);
  // The layers lie at rising z: the disc at 0, the rim at 0.035, the globe's lines at 0.04 and
  // 0.05, and the bird at 0.08. The bird therefore covers the lines.
  shapes.add(new CircleGeometry(2.35, 40), blue);
  shapes.add(new TorusGeometry(2.1, 0.055, 6, 40).translate(0, 0, 0.035), light);
  shapes.mappedPolygon(EMBLEM_BIRD, (u, v) => [u, v, 0.08], light);
  shapes.finish();

  const radius = 1.8;
  // `meridians` and `parallels` hold two points for each line, as `LineSegments` needs them.
  const meridians = [0.7, 1.3, radius].flatMap((halfWidth) => {
    // 41 points in steps of π/20 make a full turn. The last point repeats the first, which closes
    // the ellipse.
    const ellipse = rangeInclusive(0, 40)
      .map((k) => (k * Math.PI) / 20)
      .map((angle) => new Vector3(halfWidth * Math.cos(angle), radius * Math.sin(angle), 0.04));
    return segmentsOf(ellipse).flat();
  });
  const parallels = [-1.15, -0.55, 0.05, 0.65, 1.2].flatMap((y) => {
    // Half the chord of the globe at height `y`; at 1.2 it is about 1.34. A height beyond the
    // radius of 1.8 would give NaN.
    const halfWidth = Math.sqrt(radius ** 2 - y ** 2);
    return BOTH_SIDES.map((side) => new Vector3(side * halfWidth, y, 0.05));
  });
  const lines = new BufferGeometry().setFromPoints([...meridians, ...parallels]);
  return emblem.add(new LineSegments(lines, new LineBasicMaterial({ color: light.color })));
}

function buildLettering(): Mesh | null {
  const map = paintTexture(1024, 128, (pen) => {
    pen.fillStyle = pen.strokeStyle = '#c6a468';
    pen.font = 'bold 100px Inter, BiauKai, "DFKai-SB", "Kaiti TC", STKaiti, KaiTi, serif';
    pen.lineWidth = 1.2;
    // Each of the eight characters has a cell of 128 px, and 64 is the middle of the first. The
    // plane of 12 by 1.5 m has the canvas's ratio of 8 to 1, so the characters keep their shape.
    [...'交通部民用航空局'].forEach((character, i) => {
      pen.fillText(character, 64 + 128 * i, 64);
      pen.strokeText(character, 64 + 128 * i, 64);
    });
  });
  if (!map) return null;
  const lettering = new Mesh(
    new PlaneGeometry(12, 1.5),
    new MeshStandardMaterial({ map, transparent: true, roughness: 0.65 }),
  );
  lettering.name = 'CAA golden facade lettering';
  return lettering;
}

function buildCourts(group: Object3D, { box, mats: { concrete, white, dark } }: SongshanBuildTools): void {
  const { court, vault } = createMaterials(COURTS);
  // The ends are 48 m apart, the depth of the concrete slab, and the nets stand on the middle
  // line.
  const [northZ, middleZ, southZ] = [795, 819, 843];
  const shapes = createMergedShapes(group);
  const addLine = (width: number, depth: number, x: number, z: number) =>
    box(group, width, 0.04, depth, white, x, 0.43, z);
  const addNet = (x: number) => box(group, 10, 0.95, 0.08, dark, x, 0.9, middleZ);
  const addPost = (x: number, z: number) => box(group, 0.25, 7, 0.25, dark, x, 3.5, z);
  const addRoofBeam = (x: number, z: number) => box(group, 19, 0.25, 0.25, dark, x, 6.9, z);

  box(group, 39, 0.2, 48, concrete, 126.5, 0.2, middleZ);
  for (const courtX of [117, 136]) {
    shapes.box(16, 0.1, 36, courtX, 0.36, middleZ, court);
    // These cross lines lie 12 m either side of the net and on the net line. The side lines, 24 m
    // long, end exactly at the outer two.
    for (const z of [807, middleZ, 831]) addLine(8.2, 0.1, courtX, z);
    addNet(courtX);
    for (const side of BOTH_SIDES) {
      addLine(0.1, 24, courtX + side * 4.1, middleZ);
      for (const z of rangeInclusive(northZ, southZ, 6)) addPost(courtX + side * 9.5, z);
    }
    for (const z of [northZ, southZ]) addRoofBeam(courtX, z);
    // The arch starts on top of the 7 m posts. Step 0 lies 9.5 m left of the court's middle, step
    // 16 is the crest at 10.8, and step 32 comes down 9.5 m to the right. The two vaults meet at x
    // = 126.5.
    const pointOnVault = (z: number, archStep: number): Point => {
      const angle = (archStep * Math.PI) / VAULT_STEPS;
      return [courtX - 9.5 * Math.cos(angle), 7 + 3.8 * Math.sin(angle), z];
    };
    for (let step = 0; step < VAULT_STEPS; step++)
      shapes.mappedQuad(pointOnVault, northZ, southZ, step, step + 1, vault);
  }
  shapes.finish();
}
