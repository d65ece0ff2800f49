import { CylinderGeometry, type Group, Mesh, MeshStandardMaterial, type Object3D } from 'three';
import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import { wrapAngle } from '../../aircraft/motion/motion-units';
import { distance } from '../../core/plan';
import type { AircraftExtent } from '../../ground/routing/aircraft-clearance';
import type { PathSearch } from '../../ground/routing/search';
import { animateCrewFigure } from '../../ground/vehicles/crew-figure';
import { SERVICE_KINDS } from '../../ground/vehicles/kinds';
import { createMaterialFade, type MaterialFade } from '../../ground/vehicles/material-fade';
import {
  applyGroundPose,
  type CrewMotion,
  copyGroundPose,
  newCrewMotion,
  yawTowards,
} from '../../ground/vehicles/motion';
import { createServiceModel } from '../../ground/vehicles/service-models';
import type { GroundLook } from '../../scene/blocks/geometry/ground-look';
import { buildPolygonGeometry } from '../../scene/blocks/geometry/surface-geometry';
import { PAVING_M } from '../overlay-aircraft';
import { apronJoinPolygons } from './apron-join';
import type { CrewKind } from './crew-ground';
import type { CrewKey, CrewTarget } from './crew-targets';

/** A way out, and what it was searched for. */
type ExitSearch = { search: PathSearch; from: GroundPose; aircraft: GroundPose; profile: AircraftExtent };

export type CrewMember = {
  key: CrewKey;
  kind: CrewKind;
  person: boolean;
  object: Object3D;
  /** Gives it materials of its own. */
  fade: MaterialFade;
  /** Those of them that glow at night. */
  paints: MeshStandardMaterial[];
  /** Placed by the crew: neither hidden nor on its way out. */
  active: boolean;
  /** The poses that it has taken since it came. */
  trail: GroundPose[];
  exit: ExitSearch | null;
  /** Where a person was at `walkedAt`, which is NaN before the first step. */
  walk: CrewMotion;
  walkedAt: number;
};

export const ESTIMATED = { runtimeOverlay: true, positionKind: 'model_estimated' };
const TUG_HEIGHT = 0.5; // low enough for the nose of a turboprop
const TRAIL = { apartM: 0.25, apartRad: 0.025, max: 1024 };
const MOVED_M = 0.001;
/** The vests shine at night; the rest is only kept from going black. */
const GLOW = { vests: [0x98dc56, 0xf57427], vest: 0.35, other: 0.035 };
const JOIN = { y: 0.032, color: 0xa2a9a6, roughness: 0.94, polygonOffsetFactor: -0.1, polygonOffsetUnits: -1 };

export function createCrewMember(key: CrewKey): CrewMember {
  const kind = key === 'left' || key === 'right' ? 'marshal' : key;
  const object = createServiceModel(SERVICE_KINDS[kind].model);
  if (key === 'tug') object.scale.y = TUG_HEIGHT;
  object.visible = false;
  const fade = createMaterialFade(object);
  const paints = new Set<MeshStandardMaterial>();
  object.traverse((part) => {
    Object.assign(part.userData, ESTIMATED);
    for (const material of [(part as Mesh).material].flat()) {
      if (material instanceof MeshStandardMaterial && material.emissive.getHex() === 0) paints.add(material);
    }
  });
  const unplaced = { active: false, trail: [], exit: null, walk: newCrewMotion(), walkedAt: Number.NaN };
  return { key, kind, person: kind === 'marshal', object, fade, paints: [...paints], ...unplaced };
}

export function setNightGlow({ paints }: CrewMember, night: boolean): void {
  for (const paint of paints) {
    paint.emissive.copy(paint.color);
    paint.emissiveIntensity = night ? GLOW[GLOW.vests.includes(paint.color.getHex()) ? 'vest' : 'other'] : 0;
  }
}

export const isNear = (a: GroundPose, b: GroundPose): boolean =>
  distance(a.point, b.point) <= TRAIL.apartM && Math.abs(wrapAngle(a.yaw - b.yaw)) <= TRAIL.apartRad;

export function placeMember(member: CrewMember, pose: GroundPose): void {
  const { object, trail } = member;
  member.active = object.visible = true;
  member.fade.set(1);
  if (trail.length === 0 || !isNear(trail[trail.length - 1], pose)) trail.push(copyGroundPose(pose));
  if (trail.length > TRAIL.max) trail.splice(1, 1);
  applyGroundPose(object, pose);
  object.position.y = PAVING_M;
}

/** Lets a person who has been placed face the way and swing legs and arms by what it has covered. */
export function walkMember(member: CrewMember, target: CrewTarget, time: number): void {
  const { walk, object } = member;
  const seconds = time - member.walkedAt;
  const covered = Number.isNaN(seconds) ? 0 : distance(walk.point, target.point);
  if (covered > MOVED_M) object.rotation.y = yawTowards(walk.point, target.point);
  copyGroundPose(target, walk);
  walk.walkingSpeed = seconds > 0 ? covered / seconds : 0;
  walk.speed = target.actor?.speed ?? walk.walkingSpeed;
  walk.distance = target.actor?.distance ?? walk.distance + covered;
  walk.signal = target.actor?.signal;
  member.walkedAt = time;
  animateCrewFigure(object, walk, time);
}

/** The tow bar, and the paving that closes the gap at the apron's end. */
export function buildCrewProps(crewGroup: Group, simulationGroup: Object3D, groundLook?: GroundLook) {
  const tow = new Mesh(new CylinderGeometry(0.07, 0.07, 1, 6), new MeshStandardMaterial({ color: 0xc3cbd0 }));
  tow.name = 'Simulated towbar';
  crewGroup.add(tow);
  const { y, ...look } = JOIN;
  const paving = new MeshStandardMaterial({ ...look, polygonOffset: true });
  groundLook?.addGroundDetail(paving, 'overlay');
  const join = new Mesh(buildPolygonGeometry(apronJoinPolygons.polygons, y), paving);
  join.name = 'Estimated runtime apron join · no operational identity';
  join.receiveShadow = true;
  simulationGroup.add(join);
  for (const { userData } of [tow, join]) Object.assign(userData, ESTIMATED);

  function dispose(): void {
    for (const mesh of [tow, join]) {
      mesh.removeFromParent();
      mesh.geometry.dispose();
      mesh.material.dispose();
    }
  }
  return { tow, dispose };
}
