import { type BufferGeometry, CylinderGeometry, Mesh, MeshStandardMaterial, type Object3D } from 'three';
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
import { PAVEMENT_HEIGHT_M } from '../overlay-aircraft';
import { apronJoinPolygons } from './apron-join';
import type { CrewKind } from './crew-ground';
import type { CrewKey, CrewTarget } from './crew-targets';

/**
 * Search for an exit path. Its result holds only for this pose of the crew member, and for this pose and size of the
 * aircraft.
 */
type ExitSearch = { search: PathSearch; from: GroundPose; aircraft: GroundPose; profile: AircraftExtent };

export type CrewMember = {
  key: CrewKey;
  kind: CrewKind;
  isPerson: boolean;
  object: Object3D;
  /** Fades the model in and out. The model has materials of its own, so that no other model fades with it. */
  fade: MaterialFade;
  /** Materials that are lit up at night, so that the member stays visible. */
  materialsGlowingAtNight: MeshStandardMaterial[];
  /** Whether the member is at work, neither hidden nor leaving. */
  active: boolean;
  /** Poses that the member has passed since it appeared. It can go back along them. */
  trail: GroundPose[];
  exitSearch: ExitSearch | null;
  /** Motion of a person at the time `walkUpdatedAt`, which is undefined before the first update. */
  walk: CrewMotion;
  walkUpdatedAt: number | undefined;
};

export const ESTIMATED_USER_DATA = { runtimeOverlay: true, positionKind: 'model_estimated' };
const TUG_HEIGHT_SCALE = 0.5; // the tug must fit under the nose of a turboprop
const TRAIL = { apartM: 0.25, apartRad: 0.025, maxPoses: 1024 };
const MOVED_M = 0.001;
/** Colours of the vests, which shine at night. Everything else glows just enough to stay visible. */
const GLOW = { vestColors: [0x98dc56, 0xf57427], vest: 0.35, other: 0.035 };
const ESTIMATED_PAVEMENT = {
  y: 0.032,
  color: 0xa2a9a6,
  roughness: 0.94,
  polygonOffsetFactor: -0.1,
  polygonOffsetUnits: -1,
};

export function createCrewMember(key: CrewKey): CrewMember {
  const kind = key === 'left' || key === 'right' ? 'marshal' : key;
  const object = createServiceModel(SERVICE_KINDS[kind].model);
  if (key === 'tug') object.scale.y = TUG_HEIGHT_SCALE;
  object.visible = false;
  const fade = createMaterialFade(object);
  const materialsGlowingAtNight = new Set<MeshStandardMaterial>();
  object.traverse((part) => {
    Object.assign(part.userData, ESTIMATED_USER_DATA);
    for (const material of [(part as Mesh).material].flat()) {
      if (!(material instanceof MeshStandardMaterial)) continue;
      const alwaysGlows = material.emissive.getHex() !== 0;
      if (!alwaysGlows) materialsGlowingAtNight.add(material);
    }
  });
  const unplaced = { active: false, trail: [], exitSearch: null, walk: newCrewMotion(), walkUpdatedAt: undefined };
  return {
    key,
    kind,
    isPerson: kind === 'marshal',
    object,
    fade,
    materialsGlowingAtNight: [...materialsGlowingAtNight],
    ...unplaced,
  };
}

export function setNightGlow({ materialsGlowingAtNight }: CrewMember, night: boolean): void {
  for (const material of materialsGlowingAtNight) {
    const isVest = GLOW.vestColors.includes(material.color.getHex());
    const nightIntensity = isVest ? GLOW.vest : GLOW.other;
    material.emissive.copy(material.color);
    material.emissiveIntensity = night ? nightIntensity : 0;
  }
}

export const isNear = (a: GroundPose, b: GroundPose): boolean =>
  distance(a.point, b.point) <= TRAIL.apartM && Math.abs(wrapAngle(a.yaw - b.yaw)) <= TRAIL.apartRad;

/**
 * Adds a pose to a trail, unless it is near the last one. A trail that is too long loses its second pose. The first one
 * must stay: a member that leaves goes back along its trail to that pose, and its exit path begins there.
 */
function extendTrail(trail: GroundPose[], pose: GroundPose): void {
  const lastPose = trail.at(-1);
  if (lastPose && isNear(lastPose, pose)) return;
  trail.push(copyGroundPose(pose));
  const oldestAfterFirst = 1;
  if (trail.length > TRAIL.maxPoses) trail.splice(oldestAfterFirst, 1);
}

export function placeMember(member: CrewMember, pose: GroundPose): void {
  const { object, trail } = member;
  member.active = true;
  object.visible = true;
  member.fade.set(1);
  extendTrail(trail, pose);
  applyGroundPose(object, pose);
  object.position.y = PAVEMENT_HEIGHT_M;
}

/**
 * Turns a person in the walking direction, and swings legs and arms in step with the distance covered. Call after
 * placeMember.
 */
export function animateWalk(member: CrewMember, target: CrewTarget, time: number): void {
  const { walk: motion, object, walkUpdatedAt } = member;
  const isFirstUpdate = walkUpdatedAt === undefined;
  const elapsedS = isFirstUpdate ? 0 : time - walkUpdatedAt;
  const coveredM = isFirstUpdate ? 0 : distance(motion.point, target.point);
  if (coveredM > MOVED_M) object.rotation.y = yawTowards(motion.point, target.point);
  copyGroundPose(target, motion);
  motion.walkingSpeed = elapsedS > 0 ? coveredM / elapsedS : 0;
  const { leavingState } = target;
  motion.speed = leavingState?.speed ?? motion.walkingSpeed;
  motion.distance = leavingState?.distance ?? motion.distance + coveredM;
  motion.signal = leavingState?.signal;
  member.walkUpdatedAt = time;
  animateCrewFigure(object, motion, time);
}

type SimpleMesh = Mesh<BufferGeometry, MeshStandardMaterial>;

export function buildTowBar(): SimpleMesh {
  const towBar = new Mesh(new CylinderGeometry(0.07, 0.07, 1, 6), new MeshStandardMaterial({ color: 0xc3cbd0 }));
  towBar.name = 'Simulated towbar';
  Object.assign(towBar.userData, ESTIMATED_USER_DATA);
  return towBar;
}

/** Builds the pavement that the map lacks at the end of the apron. Its outline is an estimate. */
export function buildEstimatedApronPavement(groundLook?: GroundLook): SimpleMesh {
  const { polygons } = apronJoinPolygons;
  const { y, ...look } = ESTIMATED_PAVEMENT;
  const material = new MeshStandardMaterial({ ...look, polygonOffset: true });
  groundLook?.addGroundDetail(material, 'overlay');
  const pavement = new Mesh(buildPolygonGeometry(polygons, y), material);
  pavement.name = 'Estimated runtime apron join · no operational identity';
  pavement.receiveShadow = true;
  Object.assign(pavement.userData, ESTIMATED_USER_DATA);
  return pavement;
}

export function removeMesh(mesh: SimpleMesh): void {
  mesh.removeFromParent();
  mesh.geometry.dispose();
  mesh.material.dispose();
}
