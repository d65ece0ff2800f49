import { BufferGeometry, DoubleSide, Float32BufferAttribute, Mesh, MeshStandardMaterial } from 'three';
import type { PlanPoint, Polyline } from '../../../core/plan';
import { hideBeyond } from '../../contracts/drawing';
import type { GroundHeight, SceneModel } from '../../contracts/scene-model';

/** The wall that an airport's page draws along the published boundary. A plan, not a survey. */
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
  /** Open lines in scene metres; roads and runway extensions pass between them. */
  lines: Polyline[];
  note: string;
};

export type PerimeterWall = { root: Mesh; plan: PerimeterPlan; dispose(): void };

/** From farther away it is much narrower than a pixel. */
const SEEN_M = 9000;
const SEGMENT_M = { shortest: 0.01, longest: 10_000, piece: 8 };

/** Adds the wall to the model's buildings; throws, and adds nothing, when the plan or the ground makes no sense. */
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
  model.groups.buildings.add(hideBeyond(SEEN_M, root));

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
  const fits =
    plan.status === 'proposed-visual-wall' &&
    plan.surveyed === false &&
    plan.height_m === 2.4 &&
    Array.isArray(plan.lines);
  if (!fits) throw new Error('圍牆規劃格式不符');
  return plan as PerimeterPlan;
}

/** Both faces and the top, in short pieces that follow the ground. No end caps: nobody sees the ends. */
function addSegment(
  positions: number[],
  from: PlanPoint,
  to: PlanPoint,
  { height_m: height, width_m: width }: PerimeterPlan,
  heightAt: GroundHeight,
): void {
  const [dx, dz] = [to[0] - from[0], to[1] - from[1]];
  const length = Math.hypot(dx, dz);
  if (!(length >= SEGMENT_M.shortest && length <= SEGMENT_M.longest)) throw new Error('圍牆線段無效');
  const [sideX, sideZ] = [(-dz / length) * (width / 2), (dx / length) * (width / 2)];
  const ground = ([x, z]: PlanPoint) => {
    const y = heightAt(x, z);
    if (!Number.isFinite(y)) throw new Error('圍牆高度無效');
    return y;
  };
  const corner = (x: number, y: number, z: number, side: number): Corner => [x + side * sideX, y, z + side * sideZ];

  const pieces = Math.ceil(length / SEGMENT_M.piece);
  let p: PlanPoint = from;
  let pY = ground(p);
  for (let i = 1; i <= pieces; i++) {
    const q: PlanPoint = [from[0] + (dx * i) / pieces, from[1] + (dz * i) / pieces];
    const qY = ground(q);
    const [left, nextLeft] = [corner(p[0], pY, p[1], 1), corner(q[0], qY, q[1], 1)];
    const [right, nextRight] = [corner(p[0], pY, p[1], -1), corner(q[0], qY, q[1], -1)];
    const [topLeft, nextTopLeft] = [corner(p[0], pY + height, p[1], 1), corner(q[0], qY + height, q[1], 1)];
    const [topRight, nextTopRight] = [corner(p[0], pY + height, p[1], -1), corner(q[0], qY + height, q[1], -1)];
    addQuad(positions, left, nextLeft, nextTopLeft, topLeft);
    addQuad(positions, nextRight, right, topRight, nextTopRight);
    addQuad(positions, topLeft, nextTopLeft, nextTopRight, topRight);
    [p, pY] = [q, qY];
  }
}

type Corner = readonly [x: number, y: number, z: number];

/** Thousands of times: spreading the corners would take ten times as long. */
function addQuad(positions: number[], a: Corner, b: Corner, c: Corner, d: Corner): void {
  positions.push(a[0], a[1], a[2], b[0], b[1], b[2], c[0], c[1], c[2]);
  positions.push(a[0], a[1], a[2], c[0], c[1], c[2], d[0], d[1], d[2]);
}
