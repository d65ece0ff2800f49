/*
 * Models an upper hall with an elliptically rounded front, the canopies before it and the roofs
 * beside it. The hall builder derives one front curve from the floor, height and depth, and glass,
 * blades and fins are all placed at fixed distances from it; the solid body is built from the same
 * ellipse by angle. Roof edge, posts, trusses and ribs share one beam batch, which has to stay
 * open until the canopies have added theirs. The body's roof is cut open at the rectangles from
 * `hallSkylightRects`, and the shoulder roof builder later puts glass into those same rectangles,
 * so both need the same `detail`.
 */
import { type BufferGeometry, CylinderGeometry, DoubleSide, type Material, type Mesh, type Object3D } from 'three';
import { boundsRing, evenlySpaced, type Polyline, segmentsOf } from '../../../core/plan';
import type { Point } from '../../../scene/blocks/geometry/merged-shapes';
import { addSurface } from '../../../scene/blocks/geometry/scene-objects';
import { buildPolygonGeometry } from '../../../scene/blocks/geometry/surface-geometry';
import { addInstancedMesh, type BeamBatch, boxInstanceMatrix, createBeamBatch } from '../kit/instances';
import { addSolid, triangleGeometry } from '../kit/meshes';
import {
  buildSmoothSurface,
  evenlySpacedWithMaxGap,
  extrudeAlongX,
  type Quad,
  semicircleHeight,
} from '../kit/profiles';
import type { KaohsiungMaterials } from '../materials';
import { addBlock, type FrameRectangle } from './detail-frame';
import { type HallDetail, hallSkylightRects, rearRoofV } from './hall-dimensions';
import { doubleSidedCopy, louverCanopyGlass, terminalGlass } from './materials';
import type { FacadeDimensions } from './records';

/**
 * Shared by the glass, the fin edges and the body, so that all of them approximate the curve with
 * equally many pieces.
 */
const CURVE_PIECES = 48;
/**
 * Slack for comparing vertex heights with the roof height, since values read back from a geometry
 * may be slightly rounded.
 */
const ROOF_TOLERANCE_M = 0.0001;
// Metres. The floor is the roof of the lower hall, and the top is the upper roof.
const GLASS = { fromFront: 0.1, aboveFloor: 0.3, belowTop: 0.4 };
/**
 * `gap` is taken off the whole blade length, which leaves 0.3 m free at each end of a bay.
 */
const BLADE = { fromFront: 0.45, aboveFloor: 1.6, belowTop: 0.9, gap: 0.6, sides: 20 };
const FIN = { innerFromFront: 0.1, outerFromFront: 1.15, aboveFloor: 0.1, thickness: 0.55 };
const ROOF_EDGE = { fromFront: 0.7, belowTop: 0.12, section: [0.2, 0.4] } as const;
const CANOPY = { thickness: 0.12, beamBelow: 0.08, edgeSection: [0.16, 0.2], post: 0.16, rib: 0.14 } as const;
const TRUSS = { upperBelow: 0.12, lowerBelow: 0.6, section: 0.12 };
const ROOF_SKYLIGHT_THICKNESS_M = 0.08;
const SHOULDER = { behindCladding: 0.16 };
const SHOULDER_SKYLIGHT = { width: 2.8, fromRear: 3, fromFront: 2.16, above: 0.035 };

/**
 * Builds the flat-roofed upper hall, whose rounded front lies behind glass, louvres and fins. Returns the mesh of its
 * body.
 */
export function buildRoundedNoseUpperHall(
  group: Object3D,
  detail: HallDetail,
  facade: FacadeDimensions,
  materials: KaohsiungMaterials,
): Mesh {
  const { upper_u_min: west, upper_u_max: east, hall_height: floorY, upper_height: height } = detail;
  const { upper_front_v: front, rounded_front_depth: depth } = facade;
  const { building } = materials;
  const top = floorY + height;
  // A quarter ellipse: the front stands at `front` on the floor and has receded by the full
  // `depth` at the top. At 60% of the height the semicircle gives 0.8, so the front lies 0.2 ×
  // `depth` behind its foot.
  const frontZAt = (y: number) => front - depth + depth * semicircleHeight((y - floorY) / height);
  const body = addRoundedBody(group, detail, facade, building);

  const glassPoint = (x: number, y: number): Point => [x, y, frontZAt(y) + GLASS.fromFront];
  // These strips are evenly spaced in height. The corners run counter-clockwise as seen from the
  // front, so the glass faces outwards.
  const strips = segmentsOf(evenlySpaced(floorY + GLASS.aboveFloor, top - GLASS.belowTop, CURVE_PIECES)).map(
    ([low, high]): Quad => [
      glassPoint(west, low),
      glassPoint(east, low),
      glassPoint(east, high),
      glassPoint(west, high),
    ],
  );
  addSolid(group, 'bowed-upper-glass', buildSmoothSurface(strips), terminalGlass(materials));

  const finPositions = evenlySpacedWithMaxGap(west, east, facade.fin_spacing);
  const bays = segmentsOf(finPositions);
  const { blade_height, blade_projection } = facade;
  // The last argument counts the spaces and not the rows: 10 rows need 9 spaces.
  const blades = evenlySpaced(floorY + BLADE.aboveFloor, top - BLADE.belowTop, facade.louver_rows - 1).flatMap((y) =>
    bays.map(([bayWest, bayEast]) => {
      const length = bayEast - bayWest - BLADE.gap;
      const middle = (bayWest + bayEast) / 2;
      // The cylinder has a radius of 1, so its scales across the axis are half sizes. Halving
      // `blade_height` gives a blade of that full height, while `blade_projection` is the reach to
      // either side of the centre line.
      return boxInstanceMatrix(middle, y, frontZAt(y) + BLADE.fromFront, length, blade_height / 2, blade_projection);
    }),
  );
  // The axis is turned from y to x in the geometry itself, so that the first scale of each
  // instance is simply the blade's length.
  const blade = new CylinderGeometry(1, 1, 1, BLADE.sides).rotateZ(Math.PI / 2);
  addInstancedMesh(group, 'rounded-louver-blades', blade, building, blades);

  const fin = buildFin(floorY + FIN.aboveFloor, top, frontZAt);
  // The fin's geometry already holds its final heights and front distances, so each instance is
  // only moved sideways.
  const fins = finPositions.map((x) => boxInstanceMatrix(x, 0, 0, 1, 1, 1));
  addInstancedMesh(group, 'rounded-louver-curved-fins', fin, building, fins);

  const frames = createBeamBatch(group, building);
  const roofEdgePoint = (x: number): Point => [x, top - ROOF_EDGE.belowTop, front - depth + ROOF_EDGE.fromFront];
  frames.beam(roofEdgePoint(west), roofEdgePoint(east), ...ROOF_EDGE.section);
  addCanopies(group, frames, bays, detail, facade, materials);
  // Must come after `addCanopies`, which still adds beams to this batch.
  frames.finish('rounded-nose-ribs-and-canopy-frames');
  return body;
}

/** Returns an upright plate whose inner and outer edge follow the curve of the front. */
function buildFin(foot: number, top: number, frontZAt: (y: number) => number): BufferGeometry {
  const edgeAt = (fromFront: number) =>
    evenlySpaced(foot, top, CURVE_PIECES).map((y) => [frontZAt(y) + fromFront, y] as const);
  // One closed loop of [z, y] points: up the outer edge, then back down the inner one. Without the
  // reversal the outline would cross itself.
  const outline = [...edgeAt(FIN.outerFromFront), ...edgeAt(FIN.innerFromFront).reverse()];
  // Starts half a thickness to the left, so the plate is centred on x = 0 and an instance's
  // position is the middle of its fin.
  return extrudeAlongX(outline, -FIN.thickness / 2, FIN.thickness);
}

/**
 * Extrudes the side section of the hall, then swaps its flat top for a polygon with holes, because
 * an extrusion along x can't have openings in its roof.
 */
function addRoundedBody(group: Object3D, detail: HallDetail, facade: FacadeDimensions, material: Material): Mesh {
  const { upper_u_min: u_min, upper_u_max: u_max, upper_v_min: rear } = detail;
  const { hall_height: floorY, upper_height: height } = detail;
  const depth = facade.rounded_front_depth;
  const [top, roofFront] = [floorY + height, facade.upper_front_v - depth];
  // Runs from the foot of the front, at angle 0, to the front edge of the flat roof, at 90
  // degrees. Equal angles give ever smaller steps in height towards the top, where the curve bends
  // into the roof.
  const roundedFront = evenlySpaced(0, Math.PI / 2, CURVE_PIECES).map(
    (angle) => [roofFront + depth * Math.cos(angle), floorY + height * Math.sin(angle)] as const,
  );
  const solid = extrudeAlongX([[rear, floorY], ...roundedFront, [rear, top]], u_min, u_max - u_min);
  const body = addSolid(group, 'rounded-nose-upper-body', removeTopFaces(solid, top), material);
  // The first ring is the outer boundary and the others are holes. The flat roof ends at
  // `roofFront`, where the curve begins.
  const rings = [{ u_min, u_max, v_min: rear, v_max: roofFront }, ...hallSkylightRects(detail)].map(rectangleRing);
  // The roof is a child of the body, so it follows the returned mesh when that is moved or hidden.
  addSolid(body, 'central-roof-with-skylight-openings', buildPolygonGeometry([rings], top), material);
  return body;
}

/**
 * Reads the vertices in threes and ignores any index, so the geometry has to list each triangle's
 * corners separately.
 */
function removeTopFaces(solid: BufferGeometry, top: number): BufferGeometry {
  const position = solid.getAttribute('position');
  const remaining: Point[] = [];
  for (let first = 0; first < position.count; first += 3) {
    const corners = [first, first + 1, first + 2].map(
      (i): Point => [position.getX(i), position.getY(i), position.getZ(i)],
    );
    // A triangle goes only if all three corners are at roof height. The uppermost curved strip
    // stays, as its lower edge is deeper: about 5 mm for a hall 10 m high, against a tolerance of
    // 0.1 mm.
    if (corners.some(([, y]) => Math.abs(y - top) > ROOF_TOLERANCE_M)) remaining.push(...corners);
  }
  return triangleGeometry(remaining);
}

const rectangleRing = ({ u_min: minX, u_max: maxX, v_min: minZ, v_max: maxZ }: FrameRectangle): Polyline =>
  boundsRing([minX, maxX, minZ, maxZ]);

function addCanopies(
  group: Object3D,
  frames: BeamBatch,
  bays: readonly (readonly [from: number, to: number])[],
  { upper_u_min, upper_u_max, frieze_v }: HallDetail,
  facade: FacadeDimensions,
  materials: KaohsiungMaterials,
): void {
  const { upper_front_v: wall, central_canopy_height: centralTop, side_canopy_height: sideTop } = facade;
  const edge = frieze_v + facade.canopy_bow;
  function addCanopy(name: string, u_min: number, u_max: number, top: number, material: Material): void {
    addBlock(group, name, { u_min, u_max, v_min: wall, v_max: edge }, top - CANOPY.thickness, top, material);
    frames.beam([u_min, top - CANOPY.beamBelow, edge], [u_max, top - CANOPY.beamBelow, edge], ...CANOPY.edgeSection);
  }
  addCanopy('central-arched-canopy', upper_u_min, upper_u_max, centralTop, louverCanopyGlass(materials));
  for (const { side, u_min, u_max } of facade.regions) {
    addCanopy(`shoulder-canopy-${side}`, u_min, u_max, sideTop, materials.roof);
  }
  // Posts at both ends of the central canopy bridge the height between it and the side canopies.
  for (const x of [upper_u_min, upper_u_max]) frames.beam([x, sideTop, edge], [x, centralTop, edge], CANOPY.post);
  const [upper, lower, rib] = [
    centralTop - TRUSS.upperBelow,
    centralTop - TRUSS.lowerBelow,
    centralTop - CANOPY.beamBelow,
  ];
  // Two crossing diagonals per bay form the truss along the outer edge. With the canopy's top at
  // 10 m they run between 9.88 m and 9.4 m.
  for (const [a, b] of bays) {
    frames.beam([a, upper, edge], [b, lower, edge], TRUSS.section);
    frames.beam([a, lower, edge], [b, upper, edge], TRUSS.section);
    frames.beam([a, rib, wall], [a, rib, edge], CANOPY.rib);
  }
}

/**
 * Builds the lower roofs on both sides of the upper hall, the skylights of all three roofs, and the wall below their
 * rear edge.
 */
export function buildHallShoulderRoofs(
  group: Object3D,
  detail: HallDetail,
  { regions }: FacadeDimensions,
  materials: KaohsiungMaterials,
): void {
  const glass = terminalGlass(materials);
  glass.side = DoubleSide;
  const [rear, roofLevel] = [rearRoofV(detail), detail.hall_height + detail.upper_height];
  // These panes fill the holes that `addRoundedBody` leaves, with their upper faces level with the
  // roof.
  for (const opening of hallSkylightRects(detail)) {
    addBlock(group, 'central-hall-roof-skylight', opening, roofLevel - ROOF_SKYLIGHT_THICKNESS_M, roofLevel, glass);
  }
  // Relies on the order of `regions`: the first has to be the one with the smaller u, or the block
  // gets a wrong or negative width.
  const support = { u_min: regions[0].u_min, u_max: regions[1].u_max, v_min: rear, v_max: detail.hall_split_v };
  addBlock(group, 'closed-rear-roof-support', support, detail.connector_height, detail.hall_height, materials.building);

  const roof = doubleSidedCopy(materials.roof);
  const { width, fromRear, fromFront, above } = SHOULDER_SKYLIGHT;
  for (const { side, u_min, u_max, v: frontZ, bottom, top, count } of regions) {
    const plan = { u_min, u_max, v_min: rear, v_max: frontZ - SHOULDER.behindCladding };
    addBlock(group, `shoulder-roof-volume-${side}`, plan, bottom, top, roof);
    // One skylight in the middle of each of `count` equal bays. A region from 0 to 12 with a count
    // of 3 has centres at 2, 6 and 10, and the first skylight reaches from 0.6 to 3.4.
    segmentsOf(evenlySpaced(u_min, u_max, count)).forEach(([a, b], k) => {
      const x = (a + b) / 2;
      const ring = rectangleRing({
        u_min: x - width / 2,
        u_max: x + width / 2,
        v_min: rear + fromRear,
        v_max: frontZ - fromFront,
      });
      // The shoulder roofs have no openings, so the glass lies slightly above them; at the same
      // height the two surfaces would flicker.
      addSurface(group, `shoulder-roof-skylight-${side}-${k}`, buildPolygonGeometry([[ring]], top + above), glass);
    });
  }
}
