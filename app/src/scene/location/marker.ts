import {
  CircleGeometry,
  DoubleSide,
  Group,
  MathUtils,
  Mesh,
  MeshBasicMaterial,
  type PerspectiveCamera,
  RingGeometry,
  type Scene,
  Vector3,
} from 'three';
import type { Course } from '../../runtime/location/tracker';
import { frameSteadyMs } from '../../runtime/page/frame-time';
import { USELESS_FROM_M } from './panel';

const MARKUP =
  '<i class="user-location-arrow" hidden></i><i class="user-location-dot"></i><span class="user-location-caption">您在這裡</span>';
const COLOR = 0x2789fa;
const SEGMENTS = 48;
const JUMP = { minM: 150, ofAccuracy: 2, afterS: 2 };
const GLIDE = { perS: 10, maxStepS: 0.1 };
const AHEAD_M = 100;

export type LocationMarkerOptions = {
  document: Document;
  scene: Scene;
  camera: PerspectiveCamera;
  viewport(): { width: number; height: number };
  /** Heading of the scene's +x, degrees. */
  frameBearingDeg: number;
  clock?: () => number;
};

/**
 * Creates the marker for the user's position, and a disc on the ground whose radius is the accuracy of that position.
 */
export function createLocationMarker({
  document,
  scene,
  camera,
  viewport,
  frameBearingDeg,
  clock = frameSteadyMs,
}: LocationMarkerOptions) {
  const element = createMark(document);
  const arrow = element.querySelector<HTMLElement>('.user-location-arrow')!;
  document.getElementById('labels')!.append(element);

  const disc = createFlat(new CircleGeometry(1, SEGMENTS), 0.12, 2000);
  const rim = createFlat(new RingGeometry(0.985, 1, SEGMENTS), 0.65, 2001);
  const root = new Group();
  root.name = 'Device location accuracy overlay';
  root.visible = false;
  root.add(disc, rim);
  scene.add(root);

  const target = new Vector3();
  const shown = new Vector3();
  const projected = new Vector3();
  const ahead = new Vector3();
  const drawn = { x: Number.NaN, y: Number.NaN, turn: Number.NaN };
  let steppedAt: number | undefined;

  function jump(): void {
    shown.copy(target);
    root.position.copy(shown);
  }

  /** Moves the marker a little towards the newest position. */
  function glide(): void {
    const now = clock();
    const dt = steppedAt === undefined ? 0 : (now - steppedAt) / 1000;
    steppedAt = now;
    if (dt > JUMP.afterS) jump();
    else if (dt > 0) {
      shown.lerp(target, 1 - Math.exp(-GLIDE.perS * Math.min(GLIDE.maxStepS, dt)));
      root.position.copy(shown);
    }
  }

  function place([x, y, z]: readonly [number, number, number], accuracyM: number, isFirst: boolean): void {
    target.set(x, y, z);
    if (isFirst || shown.distanceTo(target) > Math.max(JUMP.minM, JUMP.ofAccuracy * accuracyM)) {
      jump();
      steppedAt = clock();
    }
    root.position.copy(shown);
    root.scale.setScalar(Math.max(0.1, accuracyM));
    root.visible = accuracyM <= USELESS_FROM_M;
  }

  function hide(): void {
    root.visible = false;
    steppedAt = undefined;
    setHidden(element, true);
  }

  function draw(course: Course | undefined): void {
    glide();
    const { width, height } = viewport();
    projected.copy(shown).project(camera);
    const x = (projected.x * 0.5 + 0.5) * width;
    const y = (0.5 - projected.y * 0.5) * height;
    const isSeen = Math.abs(projected.z) <= 1 && x >= 0 && x <= width && y >= 0 && y <= height;
    setHidden(element, !isSeen);
    if (!isSeen) return;
    if (x !== drawn.x || y !== drawn.y) {
      drawn.x = x;
      drawn.y = y;
      element.style.translate = `${x}px ${y}px`;
    }
    setHidden(arrow, !course);
    if (course) turnArrow(course.bearing, width, height);
  }

  function turnArrow(bearingDeg: number, width: number, height: number): void {
    const turn = MathUtils.degToRad(bearingDeg - frameBearingDeg); // angle from the scene's +x towards +z
    ahead.set(shown.x + Math.cos(turn) * AHEAD_M, shown.y, shown.z + Math.sin(turn) * AHEAD_M).project(camera);
    const onScreen = Math.atan2((ahead.x - projected.x) * width, (ahead.y - projected.y) * height);
    if (onScreen === drawn.turn) return;
    drawn.turn = onScreen;
    arrow.style.rotate = `${MathUtils.radToDeg(onScreen)}deg`;
  }

  function dispose(): void {
    element.remove();
    root.removeFromParent();
    for (const { geometry, material } of [disc, rim]) {
      geometry.dispose();
      material.dispose();
    }
  }

  return { root, element, target, shown, place, hide, glide, draw, dispose };
}

function createMark(document: Document): HTMLElement {
  const element = document.createElement('div');
  element.className = 'user-location-marker';
  element.hidden = true;
  element.setAttribute('aria-hidden', 'true');
  element.innerHTML = MARKUP;
  return element;
}

function setHidden(part: HTMLElement, hidden: boolean): void {
  if (part.hidden !== hidden) part.hidden = hidden;
}

function createFlat(geometry: CircleGeometry | RingGeometry, opacity: number, renderOrder: number) {
  const material = new MeshBasicMaterial({
    color: COLOR,
    opacity,
    transparent: true,
    side: DoubleSide,
    depthTest: false,
    depthWrite: false,
  });
  const mesh = new Mesh(geometry.rotateX(-Math.PI / 2), material);
  mesh.renderOrder = renderOrder;
  return mesh;
}
