import { BufferGeometry, DoubleSide, Float32BufferAttribute, Mesh, MeshStandardMaterial } from 'three';
import type { PlanPoint, Polyline } from '../../../core/plan';
import { hideBeyond } from '../../contracts/drawing';
import type { GroundHeight, SceneModel } from '../../contracts/scene-model';

/** Data of the wall along an airport's published boundary. The wall is an illustration and was not surveyed. */
export type PerimeterPlan = {
  airport: string;
  status: 'proposed-visual-wall';
  surveyed: false;
  height_m: 2.4;
  width_m: number;
  crs: string;
  source_url: string;
  source_snapshot: string;
  license: string;
  source_sha256: string;
  /** The course of the wall, scene metres. It has gaps where roads cross it, and in line with the runways. */
  lines: Polyline[];
  note: string;
};

export type PerimeterWall = { root: Mesh; plan: PerimeterPlan; dispose(): void };

/** From farther away the wall is much thinner than a pixel. */
const DRAW_DISTANCE_M = 9000;
const SEGMENT_M = { min: 0.01, max: 10_000, piece: 8 };

/** Adds the wall to the model's buildings. Throws, and adds nothing, if the plan or the ground's height is invalid. */
export function buildPerimeterWall(
  model: { groups: Pick<SceneModel['groups'], 'buildings'> },
  givenPlan: unknown,
  heightAt: GroundHeight = () => 0,
): PerimeterWall {
  const plan = checkPlan(givenPlan);
  const positions: number[] = [];
  for (const line of plan.lines) {
    for (let i = 1; i < line.length; i++) addSegment(positions, line[i - 1], line[i], plan, heightAt);
  }
  const geometry = new BufferGeometry();
  geometry.setAttribute('position', new Float32BufferAttribute(positions, 3));
  geometry.computeVertexNormals();
  const material = new MeshStandardMaterial({ color: 0x858f83, roughness: 1, side: DoubleSide });
  const root = new Mesh(geometry, material);
  root.name = 'Airport perimeter wall · visual proposal';
  root.receiveShadow = true;
  Object.assign(root.userData, { positionKind: 'model_estimated', perimeterPlan: plan.airport, surveyed: false });
  model.groups.buildings.add(hideBeyond(DRAW_DISTANCE_M, root));

  let disposed = false;
  function dispose(): void {
    if (disposed) return;
    disposed = true;
    root.removeFromParent();
    geometry.dispose();
    material.dispose();
  }
  return { root, plan, dispose };
}

function checkPlan(given: unknown): PerimeterPlan {
  const plan = (given ?? {}) as Partial<PerimeterPlan>;
  const isValid =
    plan.status === 'proposed-visual-wall' &&
    plan.surveyed === false &&
    plan.height_m === 2.4 &&
    Array.isArray(plan.lines);
  if (!isValid) throw new Error('圍牆規劃格式不符');
  return plan as PerimeterPlan;
}

/**
 * Adds both sides and the top of a segment, in short pieces that follow the ground. The ends stay open, because they
 * are never visible.
 */
function addSegment(
  positions: number[],
  from: PlanPoint,
  to: PlanPoint,
  { height_m: height, width_m: width }: PerimeterPlan,
  heightAt: GroundHeight,
): void {
  const [dx, dz] = [to[0] - from[0], to[1] - from[1]];
  const length = Math.hypot(dx, dz);
  if (!(length >= SEGMENT_M.min && length <= SEGMENT_M.max)) throw new Error('圍牆線段無效');
  const [sideX, sideZ] = [(-dz / length) * (width / 2), (dx / length) * (width / 2)];
  const createCrossSection = (x: number, z: number): CrossSection => {
    const ground = heightAt(x, z);
    if (!Number.isFinite(ground)) throw new Error('圍牆高度無效');
    const top = ground + height;
    return {
      left: [x + sideX, ground, z + sideZ],
      right: [x - sideX, ground, z - sideZ],
      topLeft: [x + sideX, top, z + sideZ],
      topRight: [x - sideX, top, z - sideZ],
    };
  };

  const pieces = Math.ceil(length / SEGMENT_M.piece);
  let start = createCrossSection(...from);
  for (let i = 1; i <= pieces; i++) {
    const end = createCrossSection(from[0] + (dx * i) / pieces, from[1] + (dz * i) / pieces);
    addQuad(positions, start.left, end.left, end.topLeft, start.topLeft);
    addQuad(positions, end.right, start.right, start.topRight, end.topRight);
    addQuad(positions, start.topLeft, end.topLeft, end.topRight, start.topRight);
    start = end;
  }
}

type Corner = readonly [x: number, y: number, z: number];
/** The corners of the wall at one point of its line. */
type CrossSection = { left: Corner; right: Corner; topLeft: Corner; topRight: Corner };

/**
 * Adds a quad as two triangles. Spreading the corners into one `push` would take ten times as long, which matters for
 * thousands of quads.
 */
function addQuad(positions: number[], a: Corner, b: Corner, c: Corner, d: Corner): void {
  positions.push(a[0], a[1], a[2], b[0], b[1], b[2], c[0], c[1], c[2]);
  positions.push(a[0], a[1], a[2], c[0], c[1], c[2], d[0], d[1], d[2]);
}
