import {
  type BufferAttribute,
  type BufferGeometry,
  type Material,
  Matrix4,
  type Mesh,
  type MeshStandardMaterial,
  Sphere,
} from 'three';
import { isDrawnAsUsual } from '../plain-meshes';
import { originalMaterial } from '../stand-in';
import { isPlain, isSeenThrough, plainAttributes, plainLookKey } from './looks';
import type { Drawn, Piece } from './pool';
import { instancesOf, type Stretch } from './shapes';
import { NEVER_LOOKED_AT } from './sight';

/** Larger meshes are drawn individually: copying them would cost memory and time, and save only one draw call. */
const MAX_VERTICES = 40_000;

/** Transparent materials must be drawn in order of distance, and therefore individually, unless they hide nothing. */
type Clarity = 'solid' | 'hides nothing' | 'in order';

const clarityOf = (material: Material): Clarity =>
  material.transparent ? (isSeenThrough(material) ? 'hides nothing' : 'in order') : 'solid';

/** The part of a mesh that is drawn with one material, and the pool that can draw it. */
export type Share = {
  worn: Material;
  /** `assignedMaterial` without the proxy that roofs have; faster to read. */
  material: MeshStandardMaterial;
  /** Index in the mesh's list of materials, or −1 if it has a single material. */
  slot: number;
  version: number;
  map: unknown;
  clarity: Clarity;
  ownLooks: boolean;
  poolKey: string;
  attributes: string[];
  stretch: Stretch;
  piece?: Piece;
};

/** A mesh as it was when it was last examined. If it has no sections, it is drawn individually. */
export type Member = Drawn & {
  mesh: Mesh;
  worn: Mesh['material'];
  geometry: BufferGeometry;
  buffers: BufferAttribute[];
  revision: number;
  receiveShadow: boolean;
  renderOrder: number;
  place: Matrix4;
  shares: Share[];
  isPooled: boolean;
  /** The mesh with its changed look, until its pools can draw that. */
  next?: Member;
  /**
   * How often the shape was rewritten, or the mesh moved although its pool does not support that. Meshes that keep
   * changing are drawn individually.
   */
  changes: number;
};

/**
 * More index elements than any shape has. Stands for an infinite draw range, so that sums remain small integers:
 * JavaScript allocates memory for larger numbers and fractions.
 */
const WHOLE = 2 ** 29;

/** Returns a number that changes whenever the shape is written to. */
export function revisionOf({ mesh, buffers, geometry }: Member): number {
  let revision = (instancesOf(mesh)?.count ?? 0) + Math.min(geometry.drawRange.count, WHOLE) + geometry.drawRange.start;
  for (const buffer of buffers) revision += buffer.version;
  return revision;
}

export function describeMember(mesh: Mesh, changes: number): Member {
  const { geometry, material: worn, receiveShadow, renderOrder } = mesh;
  const instances = instancesOf(mesh);
  const buffers = [...Object.values(geometry.attributes), geometry.index, instances?.instanceMatrix].flatMap(
    (buffer) => (buffer ? ['data' in buffer ? buffer.data : buffer] : []),
  ) as BufferAttribute[];
  const place = new Matrix4().copy(mesh.matrixWorld);
  const member: Member = {
    shownIn: -1,
    part: undefined,
    casts: false,
    bounds: new Sphere(),
    inPicture: { is: false, in: NEVER_LOOKED_AT },
    inSun: { is: false, in: NEVER_LOOKED_AT },
    mesh,
    worn,
    geometry,
    buffers,
    revision: 0,
    receiveShadow,
    renderOrder,
    place,
    shares: [],
    isPooled: false,
    changes,
  };
  member.revision = revisionOf(member);
  member.shares = sharesOf(mesh);
  return member;
}

function sharesOf(mesh: Mesh): Share[] {
  const { geometry, material } = mesh;
  const instances = instancesOf(mesh);
  const vertices = geometry.attributes['position']?.count ?? 0;
  const isOrdinary =
    isDrawnAsUsual(mesh) &&
    !('isInstancedBufferGeometry' in geometry) &&
    !instances?.instanceColor &&
    mesh.matrixWorld.determinant() > 0; // three.js reverses the faces of mirrored meshes
  const copied = vertices * (instances?.count ?? 1);
  if (!isOrdinary || copied === 0 || copied > MAX_VERTICES) return [];

  const { drawRange } = geometry;
  const end = Math.min(geometry.index?.count ?? vertices, drawRange.start + drawRange.count);
  const groups = Array.isArray(material) ? geometry.groups : [{ start: 0, count: end, materialIndex: -1 }];
  const shares = groups.map(({ start, count, materialIndex: slot = 0 }) => {
    const from = Math.max(start, drawRange.start);
    const worn = Array.isArray(material) ? material[slot] : material;
    return worn && shareOf(mesh, worn, slot, { start: from, count: Math.min(start + count, end) - from });
  });
  return shares.every((share) => share !== undefined) ? shares : [];
}

function shareOf(mesh: Mesh, worn: Material, slot: number, stretch: Stretch): Share | undefined {
  const material = originalMaterial(worn) as MeshStandardMaterial;
  if (material.wireframe || 'isShaderMaterial' in material || stretch.count <= 0) return undefined;
  const ownLooks = isPlain(worn);
  // Custom shaders may read vertex positions in the mesh's own coordinates. Their pools keep these, and so cannot have
  // instances.
  if (!ownLooks && instancesOf(mesh)) return undefined;
  const attributes = ownLooks ? plainAttributes(worn, mesh) : Object.keys(mesh.geometry.attributes).sort();
  const layout = attributes.map((name) => name + mesh.geometry.attributes[name].itemSize);
  const look = ownLooks ? plainLookKey(worn) : `${worn.uuid} ${mesh.matrixWorld.elements}`;
  const poolKey = [look, layout, ownLooks || mesh.receiveShadow, mesh.renderOrder].join('|');
  const { version, map } = material;
  return {
    worn,
    material,
    slot,
    version,
    map,
    clarity: clarityOf(material),
    ownLooks,
    poolKey,
    attributes,
    stretch,
  };
}

/** Whether the mesh still has the same materials, geometry and settings. Called for every mesh in every frame. */
export function isDressedAlike({ mesh, worn, geometry, receiveShadow, renderOrder, shares }: Member): boolean {
  if (mesh.material !== worn || mesh.geometry !== geometry) return false;
  if (mesh.receiveShadow !== receiveShadow || mesh.renderOrder !== renderOrder) return false;
  for (const share of shares) {
    const { material, slot } = share;
    if (slot >= 0 && (worn as Material[])[slot] !== share.worn) return false;
    if (material.map !== share.map || clarityOf(material) !== share.clarity) return false;
    // three.js raises the version of a transparent two-sided material whenever it draws it.
    if (!material.transparent && material.version !== share.version && !isStillAlike(mesh, share)) return false;
  }
  return true;
}

/**
 * A raised version may only mean that the material needs another shader program. For example, all materials are marked
 * as changed when shadows are switched off.
 */
function isStillAlike(mesh: Mesh, share: Share): boolean {
  if (shareOf(mesh, share.worn, share.slot, share.stretch)?.poolKey !== share.poolKey) return false;
  share.version = share.material.version;
  return true;
}

export function isPoolable({ shares }: Member): boolean {
  for (const { material, ownLooks, clarity } of shares)
    if (!material.visible || clarity === 'in order' || (clarity !== 'solid' && !ownLooks)) return false;
  return shares.length > 0;
}
