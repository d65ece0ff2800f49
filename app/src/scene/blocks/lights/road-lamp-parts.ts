import {
  BoxGeometry,
  type BufferGeometry,
  Color,
  CubicBezierCurve3,
  CylinderGeometry,
  ExtrudeGeometry,
  Float32BufferAttribute,
  PlaneGeometry,
  Shape,
  ShapeGeometry,
  TubeGeometry,
  Vector3,
} from 'three';
import { mergeGeometries } from 'three/addons/utils/BufferGeometryUtils.js';
import { keepPositionAndNormal } from '../geometry/join-geometries';

/**
 * The geometries of a lamp, in metres. The stem stands at the origin with its arm along +x. Housing and pane are built
 * around the origin, and the caller moves them to the arm's end.
 */
export type LampParts = { stem: BufferGeometry; housing: BufferGeometry; pane: BufferGeometry };

/** Height of a lamp that is built from the unscaled geometries. */
export const LAMP_HEIGHT_M = 9;
export const ARM_LENGTH_M = 2.6;

const WHITE = new Color(0xffffff);
const HATCH = new Color(0x59636a);
const FIN = new Color(0x929da2);
const FINS = { count: 5, firstX: -0.19, pitch: 0.09 };
const CURVE_SEGMENTS = 5;

export function createLampParts(doubleArm: boolean): LampParts {
  const arms = [createLampArm(), ...(doubleArm ? [createLampArm().rotateY(Math.PI)] : [])];
  const stem = mergeGeometries([
    withColor(new CylinderGeometry(0.065, 0.12, 8.25, 8).translate(0, 8.25 / 2, 0)),
    withColor(new CylinderGeometry(0.15, 0.17, 0.18, 8).translate(0, 0.18 / 2, 0)),
    ...arms.map((arm) => withColor(arm)),
    withColor(new PlaneGeometry(0.1, 0.32).translate(0, 0.92, 0.118), HATCH),
  ]);

  const outline = createLampHeadOutline();
  const body = new ExtrudeGeometry(outline, {
    depth: 0.12,
    bevelSize: 0.025,
    bevelThickness: 0.018,
    bevelSegments: 1,
    curveSegments: CURVE_SEGMENTS,
  }).rotateX(Math.PI / 2); // lays the outline flat, extruded downwards
  const fins = Array.from({ length: FINS.count }, (_, i) =>
    withColor(new BoxGeometry(0.025, 0.035, 0.24).translate(FINS.firstX + FINS.pitch * i, 0.031, 0), FIN),
  );
  const mountingClamp = new CylinderGeometry(0.049, 0.049, 0.26, 6).rotateZ(Math.PI / 2).translate(-0.3, -0.035, 0);
  const housing = mergeGeometries([withColor(body), ...fins, withColor(mountingClamp)]);

  const pane = keepPositionAndNormal(new ShapeGeometry(outline, CURVE_SEGMENTS).rotateX(Math.PI / 2))
    .scale(0.72, 1, 0.7)
    .translate(0.07, -0.142, 0);
  return { stem, housing, pane };
}

function createLampArm(): BufferGeometry {
  const curve = new CubicBezierCurve3(
    new Vector3(0, 8.25, 0),
    new Vector3(0.08, 8.92, 0),
    new Vector3(1.25, 8.85, 0),
    new Vector3(ARM_LENGTH_M, 8.85, 0),
  );
  return new TubeGeometry(curve, 14, 0.045, 6, false);
}

/** Returns the outline of the rounded housing, seen from above. The shape's y is the lamp's z. */
function createLampHeadOutline(): Shape {
  const outline = new Shape();
  outline.moveTo(-0.29, -0.11);
  outline.lineTo(0.35, -0.17);
  outline.quadraticCurveTo(0.55, -0.17, 0.57, 0);
  outline.quadraticCurveTo(0.55, 0.17, 0.35, 0.17);
  outline.lineTo(-0.29, 0.11);
  outline.quadraticCurveTo(-0.35, 0, -0.29, -0.11);
  return outline;
}

function withColor(geometry: BufferGeometry, { r, g, b }: Color = WHITE): BufferGeometry {
  const part = keepPositionAndNormal(geometry);
  const { count } = part.getAttribute('position');
  const colors = new Float32Array(3 * count);
  for (let at = 0; at < colors.length; at += 3) colors.set([r, g, b], at);
  return part.setAttribute('color', new Float32BufferAttribute(colors, 3));
}
