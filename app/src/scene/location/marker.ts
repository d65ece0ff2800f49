/*
 * Shows the user's position in two ways that share one smoothed point: an HTML element placed in
 * page pixels, and a flat disc with a rim in the three.js scene, scaled to the accuracy.
 * `setPosition` stores the newest point as `target`, `moveTowardsTarget` brings `shownPosition`
 * closer to it, and `draw` does that step before projecting the point through the camera.
 * `setPosition` touches only the scene objects, so the element appears no sooner than the next
 * `draw`.
 */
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
import { framePerformanceNow } from '../../runtime/page/frame-time';
import { MAX_SHOWN_ERROR_M } from './panel';

const MARKUP =
  '<i class="user-location-arrow" hidden></i><i class="user-location-dot"></i><span class="user-location-caption">您在這裡</span>';
const COLOR = 0x2789fa;
const SEGMENTS = 48;
/**
 * The marker glides to a new position. It jumps if that is farther away than `distanceM` and than `accuracyFactor`
 * times the accuracy.
 */
const MIN_JUMP = { distanceM: 150, accuracyFactor: 2 };
/**
 * After a longer gap than this between two moves, gliding would start from an outdated place, so
 * the marker jumps.
 */
const JUMP_AFTER_PAUSE_S = 2;
/**
 * A step of 0.1 s covers 1 - e^-1, about 63 % of the remaining distance. Longer steps are capped
 * at that share.
 */
const SMOOTHING = { perS: 10, maxStepS: 0.1 };
const ARROW_M = 100;

export type LocationMarkerOptions = {
  document: Document;
  scene: Scene;
  camera: PerspectiveCamera;
  viewport(): { width: number; height: number };
  /** Heading of the scene's +x, degrees. */
  sceneBearingDeg: number;
  /**
   * Must return milliseconds, because `moveTowardsTarget` divides the differences by 1000.
   */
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
  sceneBearingDeg,
  clock = framePerformanceNow,
}: LocationMarkerOptions) {
  const element = createMarkerElement(document);
  const arrow = element.querySelector<HTMLElement>('.user-location-arrow')!;
  document.getElementById('labels')!.append(element);

  // Both shapes have radius 1, so the scale that `setPosition` gives their parent is the radius
  // itself. The rim's width scales too: 1.5 % of the radius, or 7.5 m at 500 m.
  const disc = createFlatMarkerMesh(new CircleGeometry(1, SEGMENTS), 0.12, 2000);
  const rim = createFlatMarkerMesh(new RingGeometry(0.985, 1, SEGMENTS), 0.65, 2001);
  const root = new Group();
  root.name = 'Device location accuracy overlay';
  root.visible = false;
  root.add(disc, rim);
  scene.add(root);

  const target = new Vector3();
  const shownPosition = new Vector3();
  const projected = new Vector3();
  const arrowTip = new Vector3();
  // NaN differs from every number, so the first comparison in `draw` and in `rotateArrow` fails
  // and the styles are written.
  const lastDrawn = { x: Number.NaN, y: Number.NaN, arrowAngle: Number.NaN };
  let lastMovedAt: number | undefined;

  function jumpToTarget(): void {
    shownPosition.copy(target);
    root.position.copy(shownPosition);
  }

  /** Moves the marker a little towards the newest position. */
  function moveTowardsTarget(): void {
    const now = clock();
    // The first call after `hide` only records the time. A second call at the same clock value
    // also gives 0 and moves nothing, so `followCamera` and `draw` can both call this in one
    // frame.
    const dt = lastMovedAt === undefined ? 0 : (now - lastMovedAt) / 1000;
    lastMovedAt = now;
    if (dt > JUMP_AFTER_PAUSE_S) jumpToTarget();
    else if (dt > 0) {
      // The exponential makes the glide independent of the frame rate: two steps of 0.05 s leave
      // e^-0.5 * e^-0.5 of the distance, as much as one step of 0.1 s.
      shownPosition.lerp(target, 1 - Math.exp(-SMOOTHING.perS * Math.min(SMOOTHING.maxStepS, dt)));
      root.position.copy(shownPosition);
    }
  }

  function setPosition([x, y, z]: readonly [number, number, number], accuracyM: number, isFirst: boolean): void {
    target.set(x, y, z);
    // With an accuracy of 10 m the limit is 150 m, with 500 m it is 1000 m, so a rough fix that
    // wanders within its own error does not make the marker jump.
    const minJumpM = Math.max(MIN_JUMP.distanceM, MIN_JUMP.accuracyFactor * accuracyM);
    const isTooFarToGlide = shownPosition.distanceTo(target) > minJumpM;
    if (isFirst || isTooFarToGlide) {
      jumpToTarget();
      lastMovedAt = clock();
    }
    root.position.copy(shownPosition);
    // The lower bound keeps the scale above zero even if the reported accuracy is 0, as a zero
    // scale has no inverse matrix.
    root.scale.setScalar(Math.max(0.1, accuracyM));
    // This hides only the disc and its rim. `draw` goes on showing the dot for a very rough
    // position.
    root.visible = accuracyM <= MAX_SHOWN_ERROR_M;
  }

  function hide(): void {
    root.visible = false;
    lastMovedAt = undefined;
    setHidden(element, true);
  }

  function draw(course: Course | undefined): void {
    moveTowardsTarget();
    const { width, height } = viewport();
    projected.copy(shownPosition).project(camera);
    // Projected coordinates run from -1 to 1 with y upwards, while page pixels count downwards. In
    // a viewport of 800 by 800, the point (0.5, 0.5) becomes (600, 200).
    const x = (projected.x * 0.5 + 0.5) * width;
    const y = (0.5 - projected.y * 0.5) * height;
    // The check of z also rejects points behind the camera, whose x and y could otherwise fall
    // inside the viewport.
    const isOnScreen = Math.abs(projected.z) <= 1 && x >= 0 && x <= width && y >= 0 && y <= height;
    setHidden(element, !isOnScreen);
    if (!isOnScreen) return;
    if (x !== lastDrawn.x || y !== lastDrawn.y) {
      lastDrawn.x = x;
      lastDrawn.y = y;
      element.style.translate = `${x}px ${y}px`;
    }
    setHidden(arrow, !course);
    if (course) rotateArrow(course.bearing);
  }

  /** Rotates the arrow on the screen, so that it points where the user is moving on the ground. */
  function rotateArrow(bearingDeg: number): void {
    const { width, height } = viewport();
    const groundAngle = MathUtils.degToRad(bearingDeg - sceneBearingDeg); // from the scene's +x towards +z
    const tipX = shownPosition.x + Math.cos(groundAngle) * ARROW_M;
    const tipZ = shownPosition.z + Math.sin(groundAngle) * ARROW_M;
    // `projected` must still hold the marker's own point, which `draw` computes just before it
    // calls this.
    arrowTip.set(tipX, shownPosition.y, tipZ).project(camera);
    // The differences are scaled by the viewport's size to undo the aspect ratio. Passing x before
    // y makes 0 point up the screen and positive angles turn clockwise, as CSS `rotate` does.
    const screenAngle = Math.atan2((arrowTip.x - projected.x) * width, (arrowTip.y - projected.y) * height);
    if (screenAngle === lastDrawn.arrowAngle) return;
    lastDrawn.arrowAngle = screenAngle;
    arrow.style.rotate = `${MathUtils.radToDeg(screenAngle)}deg`;
  }

  function dispose(): void {
    element.remove();
    root.removeFromParent();
    // Removing the group from the scene does not free the GPU resources of its meshes.
    for (const { geometry, material } of [disc, rim]) {
      geometry.dispose();
      material.dispose();
    }
  }

  return {
    root,
    element,
    target,
    shownPosition,
    setPosition,
    hide,
    moveTowardsTarget,
    draw,
    dispose,
  };
}

function createMarkerElement(document: Document): HTMLElement {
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

/** Creates a transparent mesh that lies flat and is drawn over everything else. */
function createFlatMarkerMesh(geometry: CircleGeometry | RingGeometry, opacity: number, renderOrder: number) {
  const material = new MeshBasicMaterial({
    color: COLOR,
    opacity,
    transparent: true,
    side: DoubleSide,
    depthTest: false,
    depthWrite: false,
  });
  // Circles and rings are created in the xy plane. This quarter turn lays them on the xz plane,
  // facing up.
  const mesh = new Mesh(geometry.rotateX(-Math.PI / 2), material);
  mesh.renderOrder = renderOrder;
  return mesh;
}
