/*
 * Plans and builds the smaller airfield parts: paving with chevrons beyond runway ends, runway
 * edge lights and hangar doors. Each part is first planned as plain coordinates along a line,
 * which can be checked without a scene, and then turned into meshes. Where a plan comes out empty
 * or null, the builder returns early and leaves the group unchanged. Heights are fixed values that
 * stack the layers of paving, paint and lamps.
 */
import {
  BoxGeometry,
  type BufferGeometry,
  CylinderGeometry,
  InstancedMesh,
  type Material,
  Matrix4,
  Mesh,
  MeshStandardMaterial,
  type Object3D,
} from 'three';
import { edgesOf, midpoint, type PlanPoint, type Polyline, planLine, signedArea } from '../../../core/plan';
import { endPavingUserData } from '../../../scene/blocks/airfield/runway-end-paving';
import { mergeAndDispose } from '../../../scene/blocks/geometry/join-geometries';
import { addSurface } from '../../../scene/blocks/geometry/scene-objects';
import { buildRibbonGeometry } from '../../../scene/blocks/geometry/surface-geometry';
import { hideBeyond } from '../../../scene/contracts/drawing';
import type { SceneFeature } from '../../../scene/contracts/scene-data';
import type { TaoyuanMaterials } from '../palette';
import { type RunwayEndPad, taoyuanRunwayEndPads } from './runway-end-pads';

const END_PAVING = { color: 0x74746c, y: 0.235, paintY: 0.275, strokeM: 0.9 }; // slightly below the runway's surface
/**
 * All distances are along the runway's axis, except `sideGap`, which keeps the arms away from the
 * paving's sides. A pad 100 m long gets apexes at 6, 36 and 66 m: the next, at 96 m, would end at
 * 114 m.
 */
const CHEVRON_M = { first: 6, every: 30, depth: 18, endGap: 4, sideGap: 5 };

export type PlannedEndPad = RunwayEndPad & { centerline: [PlanPoint, PlanPoint]; chevrons: readonly Polyline[] };

export function planRunwayEndPads(runway: SceneFeature): PlannedEndPad[] {
  const points = runway.points ?? [];
  return taoyuanRunwayEndPads.pads.flatMap((pad) => {
    // `1 - pad.end_index` gives the opposite end only for an index of 0 or 1, so this relies on a
    // runway described by two points. A pad for another runway, or one with a missing end, is
    // dropped.
    const [end, otherEnd] = [points[pad.end_index], points[1 - pad.end_index]];
    if (pad.runway_id !== runway.id || !end || !otherEnd) return [];
    // The line runs from the other end to this one, so distances beyond `length` lie outside the
    // runway.
    const { length, toWorld } = planLine(otherEnd, end);
    const toPlan = (outward: number, lateral: number) => toWorld(length + outward, lateral);
    const chevrons: PlanPoint[][] = [];
    const { first, every, depth, endGap, sideGap } = CHEVRON_M;
    const side = pad.width / 2 - sideGap;
    for (let apex = first; apex + depth < pad.length - endGap; apex += every) {
      // The apex is nearer to the runway than both ends of the arms, so the chevron points back to
      // it.
      chevrons.push([toPlan(apex + depth, -side), toPlan(apex, 0), toPlan(apex + depth, side)]);
    }
    return [{ ...pad, centerline: [toPlan(0, 0), toPlan(pad.length, 0)], chevrons }];
  });
}

/** Builds the paving beyond both ends of a runway, with its yellow chevrons. Returns null if the runway has none. */
export function buildTaoyuanRunwayEndPaving(
  group: Object3D,
  runway: SceneFeature,
  paintMaterial: Material,
): { plans: PlannedEndPad[]; paving: Mesh; paint: Mesh } | null {
  const plans = planRunwayEndPads(runway);
  if (plans.length === 0) return null;
  const addPavingPart = (name: string, strips: BufferGeometry[], material: Material) => {
    const mesh = addSurface(group, name, mergeAndDispose(strips), material);
    Object.assign(mesh.userData, endPavingUserData);
    return mesh;
  };
  const paving = addPavingPart(
    'Mapped TPE non-operational runway-end paving',
    plans.map(({ centerline, width }) => buildRibbonGeometry(centerline, width, END_PAVING.y)),
    new MeshStandardMaterial({ color: END_PAVING.color, roughness: 0.98 }),
  );
  // A chevron of three points is split into two straight strips that share the apex. The strips of
  // all chevrons are then merged into a single mesh.
  const arms = plans.flatMap(({ chevrons }) =>
    chevrons.flatMap(([left, apex, right]) => [
      [left, apex],
      [apex, right],
    ]),
  );
  const paint = addPavingPart(
    'TPE yellow runway-end chevrons',
    arms.map((arm) => buildRibbonGeometry(arm, END_PAVING.strokeM, END_PAVING.paintY)),
    paintMaterial,
  );
  return { plans, paving, paint };
}

/** Estimated sizes of the low runway edge lights, metres. */
const runwayEdgeLightGeometry = {
  spacing: 30,
  offset: 3, // distance from the runway's edge
  stemHeight: 0.22,
  headHeight: 0.1,
  headY: 0.27,
  emissionY: 0.34,
  maxRadius: 0.105,
} as const;

export type RunwayEdgeLight = {
  /** Distance from the runway's first point, metres. */
  station: number;
  /**
   * The sign of the lateral distance from the runway's line. It depends on the order of the
   * runway's points: with points that run towards −x, side 1 lies towards −z.
   */
  side: -1 | 1;
  position: [x: number, y: number, z: number];
};

/** Plans a light on each side every 30 m, from the runway's first point to its last. */
export function planRunwayEdgeLights(runway: SceneFeature): RunwayEdgeLight[] {
  // A missing width counts as 0, and like a missing or non-finite point it gives no lights. A
  // runway with a single point passes this test but is rejected by its length of 0.
  const [start, end] = [runway.points?.[0], runway.points?.at(-1)];
  const width = runway.width ?? 0;
  if (!start || !end || ![...start, ...end, width].every(Number.isFinite) || width <= 0) return [];
  const { length, toWorld } = planLine(start, end);
  if (length < 1) return [];
  const { spacing, offset, emissionY: lampY } = runwayEdgeLightGeometry;
  const lights: RunwayEdgeLight[] = [];
  // The last point gets lights only if the length is a multiple of the spacing. A runway of 3650 m
  // has its last pair at 3630 m.
  for (let distanceAlong = 0; distanceAlong <= length; distanceAlong += spacing) {
    for (const side of [-1, 1] as const) {
      const [x, z] = toWorld(distanceAlong, side * (width / 2 + offset));
      lights.push({ station: distanceAlong, side, position: [x, lampY, z] });
    }
  }
  return lights;
}

/** Beyond this distance the lamps themselves are hidden. Their glow is a separate object and stays visible. */
const EDGE_LIGHT_VISIBLE_M = 1500;

export function addRunwayEdgeLights(
  group: Object3D,
  runway: SceneFeature,
  { steel, light }: Pick<TaoyuanMaterials, 'steel' | 'light'>,
): InstancedMesh[] {
  const edgeLights = planRunwayEdgeLights(runway);
  if (edgeLights.length === 0) return [];
  const { stemHeight, headHeight, headY, maxRadius } = runwayEdgeLightGeometry;
  const matrix = new Matrix4();
  // Stems and heads use the same order, so one index means the same light in both meshes. The
  // planned height is ignored here, since it is meant for the glow and each part has its own.
  const addInstances = (name: string, shape: CylinderGeometry, material: Material, y: number) => {
    const mesh = new InstancedMesh(shape, material, edgeLights.length);
    edgeLights.forEach(({ position: [x, , z] }, i) => {
      // One matrix can be reused for all lights because `setMatrixAt` copies its numbers into the
      // instance buffer.
      mesh.setMatrixAt(i, matrix.makeTranslation(x, y, z));
    });
    mesh.name = `RCTP low runway edge light ${name}`;
    mesh.receiveShadow = true;
    Object.assign(mesh.userData, {
      runwayEdgeFixture: true,
      estimatedFixtureDimensions: true,
      coreAirfieldDetail: true,
    });
    group.add(hideBeyond(EDGE_LIGHT_VISIBLE_M, mesh));
    return mesh;
  };
  // A stem is centred at half its height, so it stands on the ground and ends at 0.22 m. The head
  // is centred at 0.27 m and 0.1 m high, so it begins exactly there and ends at 0.32 m, just below
  // the planned lamp position.
  return [
    addInstances('stems', new CylinderGeometry(0.035, 0.055, stemHeight, 6), steel, stemHeight / 2),
    addInstances('heads', new CylinderGeometry(0.085, maxRadius, headHeight, 8), light, headY),
  ];
}

export type HangarDoorPlan = {
  edge: [PlanPoint, PlanPoint];
  center: PlanPoint;
  /** Unit vector that points away from the wall. */
  normal: PlanPoint;
  /**
   * Unit vector along the wall, from the first point of `edge` to the second.
   */
  tangent: PlanPoint;
  width: number;
  height: number;
  featureId: string;
};

const DOOR = { minWallM: 15, widthShare: 0.8, heightShare: 0.65 };
/**
 * A normal with a z of 0.6 is turned about 53 degrees away from +z, so clearly slanted walls still
 * qualify.
 */
const MIN_NORMAL_Z = 0.6; // the apron lies towards +z

/** Plans a hangar's door in its longest wall that faces the apron. Returns null if no long wall does. */
function planHangarDoor({ id, points = [], height = 0 }: SceneFeature): HangarDoorPlan | null {
  // Collinear points have to go first. Otherwise each piece of a wall would be measured on its
  // own, and the door would become too narrow or be left out.
  const outline = removeCollinearPoints(points);
  // Reversing an outline flips both this sign and the direction of each wall, so the two changes
  // cancel out and the normals still point outward.
  const outwardSign = signedArea(outline) < 0 ? -1 : 1;
  const walls = edgesOf(outline).map(([from, to]) => {
    const { length, ux, uz } = planLine(from, to);
    const normal: PlanPoint = [outwardSign * uz, -outwardSign * ux];
    return { from, to, length, tangent: [ux, uz] as PlanPoint, normal };
  });
  // `filter` returns a new array, so sorting leaves `walls` as it was. Of two equally long walls,
  // the one that comes first in the outline wins.
  const [longestWall] = walls
    .filter(({ length, normal }) => length > DOOR.minWallM && normal[1] > MIN_NORMAL_Z)
    .sort((one, other) => other.length - one.length);
  if (!longestWall) return null;
  const { from, to, length, tangent, normal } = longestWall;
  return {
    edge: [from, to],
    center: midpoint(from, to),
    normal,
    tangent,
    width: DOOR.widthShare * length,
    height: DOOR.heightShare * height,
    featureId: id,
  };
}

/** Removes points that lie on the line between their neighbours. Mapped walls often consist of several pieces. */
function removeCollinearPoints(points: Polyline): PlanPoint[] {
  // Works on a copy, because the points belong to the feature.
  const outline = [...points];
  for (let i = 0; outline.length > 3 && i < outline.length; ) {
    // Index −1 means the last point for `at`, and the remainder wraps the other way, so the first
    // and last points are tested like the others.
    const { length, toLocal } = planLine(outline.at(i - 1)!, outline[(i + 1) % outline.length]);
    const [along, across] = toLocal(outline[i]);
    // The point must lie between its neighbours and less than 3 cm off their line. The check along
    // the line keeps the tip of a spike, which lies on the line but beyond a neighbour.
    if (along > 0 && along < length && Math.abs(across) < 0.03) {
      outline.splice(i, 1);
      // Removing a point gives others new neighbours, so the search starts again. It ends at three
      // points at the latest, which keeps the outline a polygon.
      i = 0;
    } else {
      i++;
    }
  }
  return outline;
}

export function addHangarDoor(
  group: Object3D,
  feature: SceneFeature,
  material: Material,
): { door: Mesh; plan: HangarDoorPlan } | null {
  const plan = planHangarDoor(feature);
  if (!plan) return null;
  const { center, normal, tangent, width, height } = plan;
  const door = new Mesh(new BoxGeometry(width, height, 0.08), material);
  door.name = 'Hangar door aligned to mapped apron-facing wall';
  // The box is 0.08 m thick and moved out by 0.025 m, so it reaches 0.065 m in front of the wall
  // and 0.015 m into it. Its lower edge is 0.2 m above the ground.
  door.position.set(center[0] + 0.025 * normal[0], height / 2 + 0.2, center[1] + 0.025 * normal[1]);
  // The minus sign is needed because a positive rotation about y turns +x towards −z, while the
  // angle of the tangent grows towards +z.
  door.rotation.y = -Math.atan2(tangent[1], tangent[0]);
  Object.assign(door.userData, { featureId: feature.id, hangarDoor: true, estimatedDoorDimensions: true });
  group.add(door);
  return { door, plan };
}
