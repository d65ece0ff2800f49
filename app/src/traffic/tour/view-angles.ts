import { MathUtils, type Object3D, Vector3 } from 'three';
import type { FollowCandidate } from '../../scene/contracts/follow-candidate';
import { type CarouselCategory, carouselCategoryOf } from './carousel-categories';

/** Presets in the order in which the panel shows them. */
export const AIRCRAFT_VIEW_PRESETS = [
  { id: 'auto', label: '自動視角', description: '換機時依航機狀態選擇角度' },
  { id: 'front-quarter', label: '斜前方', description: '機頭前方偏側 45°，俯角 20°' },
  { id: 'front', label: '正前方', description: '從機頭正前方看雙翼與引擎，俯角 10°' },
  { id: 'rear-quarter', label: '斜後方', description: '機尾後方偏側 45°，俯角 25°' },
  { id: 'side', label: '側面', description: '從側面看機身，俯角 15°' },
  { id: 'airport', label: '面向機場', description: '航機在前景、機場在畫面中心，鏡位隨航機移動' },
  { id: 'top', label: '俯視', description: '從上方看航機與動線' },
  { id: 'free', label: '自由視角', description: '保留目前角度，自行旋轉與縮放' },
] as const;

export type AircraftViewMode = (typeof AIRCRAFT_VIEW_PRESETS)[number]['id'];

/**
 * Angles in degrees. `turn` is measured from the aircraft's nose towards its left, `elevation` from the horizontal
 * plane.
 */
export type ViewAngles = readonly [turn: number, elevation: number];

export const PRESET_VIEW_ANGLES: Readonly<Partial<Record<AircraftViewMode, ViewAngles>>> = {
  'front-quarter': [45, 20],
  front: [0, 10],
  'rear-quarter': [135, 25],
  side: [90, 15],
  top: [180, 89.4], // not quite vertical, so that the aircraft's nose points up on the screen
};

const AUTO_ANGLES: Readonly<Partial<Record<CarouselCategory, ViewAngles>>> = {
  parked: [45, 30],
  taxi: [135, 40],
  pushback: [135, 40],
  airborne: [135, 15],
};
const DEFAULT_AUTO_ANGLES: ViewAngles = [135, 20];

export const autoViewAngles = (candidate: Partial<FollowCandidate> = {}): ViewAngles =>
  AUTO_ANGLES[carouselCategoryOf(candidate)] ?? DEFAULT_AUTO_ANGLES;

const UP = new Vector3(0, 1, 0);

/**
 * Writes the horizontal direction of the aircraft's nose into `nose`, and returns it. A model's nose points along its x
 * axis.
 */
export function writeNoseDirection(aircraft: Object3D, nose: Vector3): Vector3 {
  aircraft.updateWorldMatrix(true, false);
  nose.setFromMatrixColumn(aircraft.matrixWorld, 0).setY(0);
  return nose.lengthSq() > 1e-12 ? nose.normalize() : nose.set(1, 0, 0);
}

export function writeViewDirection(aircraft: Object3D, [turn, elevation]: ViewAngles, direction: Vector3): Vector3 {
  const angleAboveHorizon = MathUtils.degToRad(elevation);
  return writeNoseDirection(aircraft, direction)
    .applyAxisAngle(UP, MathUtils.degToRad(turn))
    .multiplyScalar(Math.cos(angleAboveHorizon))
    .setY(Math.sin(angleAboveHorizon));
}
