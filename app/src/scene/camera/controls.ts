import { MathUtils, type PerspectiveCamera, Vector3 } from 'three';
import type { PlanBounds } from '../../core/plan';
import { ctaIcon } from '../../runtime/page/page-utilities';
import type { GroundHeight } from '../contracts/scene-model';
import { showToast } from '../panels/toast';
import type { SceneContext } from '../start/scene-context';
import { solveCameraFraming } from './framing';
import { queryMouse, updateGestureHint } from './gestures';
import { setTopView } from './motion';
import type { SceneControls } from './orbit-controls';
import { type OverviewMode, topViewDirection } from './overview';

const TARGET_CLEARANCE_M = 0.5;
const NEIGHBOUR_STEPS = [-1, 0, 1] as const;

export type TerrainOptions = {
  /** Minimum height of the camera above the ground, metres. */
  clearance?: number;
  clampTarget?: boolean;
};

/**
 * Lifts the camera and its target above the ground. Returns whether it moved them. The ground beside the camera counts
 * as well, because the near plane would cut into a slope.
 */
export function keepCameraAboveTerrain(
  camera: PerspectiveCamera,
  controls: SceneControls,
  heightAt: GroundHeight,
  { clearance = 6, clampTarget = true }: TerrainOptions = {},
): boolean {
  const { position } = camera;
  const { target } = controls;
  const minTargetY = clampTarget ? finiteOrZero(heightAt(target.x, target.z)) + TARGET_CLEARANCE_M : -Infinity;
  const minCameraY = highestGroundUnder(camera, heightAt) + clearance;
  if (target.y >= minTargetY && position.y >= minCameraY) return false;
  target.y = Math.max(target.y, minTargetY);
  position.y = Math.max(position.y, minCameraY);
  camera.lookAt(target);
  return true;
}

/** Returns the highest ground under the camera and within half the width of its near plane. */
function highestGroundUnder({ position, near, fov, aspect }: PerspectiveCamera, heightAt: GroundHeight): number {
  const halfNearPlaneM = Math.max(1, near * Math.tan(MathUtils.degToRad(fov) / 2) * Math.max(1, aspect));
  let highestGround = -Infinity;
  for (const stepX of NEIGHBOUR_STEPS) {
    for (const stepZ of NEIGHBOUR_STEPS) {
      const ground = heightAt(position.x + stepX * halfNearPlaneM, position.z + stepZ * halfNearPlaneM);
      highestGround = Math.max(highestGround, finiteOrZero(ground));
    }
  }
  return highestGround;
}

const finiteOrZero = (height: number): number => (Number.isFinite(height) ? height : 0);

const ZOOM = { nearer: 0.23, farther: 1.3 };
const COMPASS_VIEW = { back: 0.75, up: 0.65 }; // shares of the distance to the target
const SLANTED_VIEW = new Vector3(0.45, 0.65, 0.65).normalize();
const ROTATION_STEP = Math.PI / 6;
const UP = new Vector3(0, 1, 0);
const KAOHSIUNG_CITY_VIEW = '高雄市區與港區';

/**
 * Binds the buttons for overviews, zoom, compass, rotation and pan mode, and those of the bar that says what the camera
 * follows.
 */
export function bindCameraButtons(context: SceneContext): void {
  const { data, camera, controls, layers, session, gestures, intro, overview, motion } = context;
  const { position } = camera;
  const { target } = controls;
  const stopAutomaticAircraftViews = () => layers.aircraftViews?.manual();

  /** Must be called before a button moves the camera. Otherwise a running movement would move it away again. */
  function stopCameraMovements(): void {
    stopAutomaticAircraftViews();
    gestures.cancel();
    overview.cancel();
    intro.cancel();
    session.cameraTween = null;
  }

  function rotateCamera(angle: number): void {
    stopCameraMovements();
    setTopView(session, false);
    position.sub(target).applyAxisAngle(UP, angle).add(target);
    controls.update();
  }

  /**
   * Switches between the top view and the slanted view of what is shown: the city, the airport or the camera's target.
   */
  function toggleTopView(): void {
    stopAutomaticAircraftViews();
    gestures.cancel();
    const mode = session.topView ? 'perspective' : 'top';
    const city = context.kaohsiung?.files?.city;
    if (city && isCityShown()) showKaohsiungCity(city.meta.bounds, mode);
    else if (overview.mode !== null) motion.showAirportOverview(mode, false);
    else lookAtTargetFrom(mode);
  }

  /** Whether the top bar names the city view. Its text changes when another view or an entity is selected. */
  function isCityShown(): boolean {
    const viewName = document.getElementById('view-name')?.textContent ?? '';
    return viewName.includes(KAOHSIUNG_CITY_VIEW);
  }

  /** Moves the camera above its target or diagonally above it, at the same distance. */
  function lookAtTargetFrom(mode: OverviewMode): void {
    intro.cancel();
    session.cameraTween = null;
    setTopView(session, mode === 'top');
    const distance = position.distanceTo(target);
    if (mode === 'top') position.set(...topViewDirection(controls));
    else position.copy(SLANTED_VIEW);
    position.multiplyScalar(distance).add(target);
    controls.update();
  }

  function showKaohsiungCity([minX, maxX, minZ, maxZ]: PlanBounds, mode: OverviewMode): void {
    const corners = [minX, maxX].flatMap((x) => [minZ, maxZ].map((z) => [x, 0, z] as const));
    const framing = solveCameraFraming(corners, {
      aspect: camera.aspect,
      fill: 0.78,
      ...(mode === 'top' && { direction: [0, 1, 0.01] }),
    });
    motion.applyCameraView({ ...framing, name: KAOHSIUNG_CITY_VIEW });
    setTopView(session, mode === 'top');
  }

  function togglePanMode(): void {
    const isPanMode = !gestures.panMode;
    gestures.setPanMode(isPanMode);
    const button = document.getElementById('camera-mode');
    if (button) {
      const label = isPanMode ? '切換為旋轉模式' : '切換為平移模式';
      button.classList.toggle('active', isPanMode);
      button.setAttribute('aria-pressed', String(isPanMode));
      button.setAttribute('aria-label', label);
      button.title = label;
      button.innerHTML = ctaIcon(isPanMode ? 'pan' : 'orbit');
    }
    updateGestureHint(isPanMode);
    if (!queryMouse().matches) showToast(isPanMode ? '單指平移 · 雙指平移與縮放' : '單指旋轉 · 雙指平移與縮放');
  }

  const actions: Record<string, () => void> = {
    'home-view': () => motion.showAirportOverview('perspective'),
    'top-view': toggleTopView,
    'zoom-in'() {
      stopCameraMovements();
      position.lerp(target, ZOOM.nearer);
    },
    'zoom-out'() {
      stopCameraMovements();
      position.sub(target).multiplyScalar(ZOOM.farther).add(target);
    },
    compass() {
      stopCameraMovements();
      setTopView(session, false);
      const distance = position.distanceTo(target);
      const bearing = MathUtils.degToRad(data.meta.bearing);
      const back = COMPASS_VIEW.back * distance;
      position.set(-Math.cos(bearing) * back, COMPASS_VIEW.up * distance, Math.sin(bearing) * back).add(target);
    },
    'orbit-left': () => rotateCamera(-ROTATION_STEP),
    'orbit-right': () => rotateCamera(ROTATION_STEP),
    'camera-mode': togglePanMode,
    'restore-follow': motion.restoreFollowView,
    'stop-follow': motion.stopFollow,
  };
  for (const [id, action] of Object.entries(actions)) {
    document.getElementById(id)?.addEventListener('click', () => action());
  }
}

const PANELS_CLOSED_BY_ESCAPE = [
  'layer-panel',
  'flight-list',
  'metro-panel',
  'bus-panel',
  'camera-panel',
  'flight-carousel-panel',
  'aircraft-view-panel',
  'apm-panel',
];

/**
 * Binds the Escape key: it closes the detail card and all panels. An open dialog handles the key itself, and without
 * anything open the key leads back to the home page.
 */
export function bindEscapeKey({ selection }: SceneContext): void {
  document.addEventListener('keydown', (event) => {
    if (event.key !== 'Escape' || document.querySelector('dialog[open]')) return;
    const openPanels = ['detail', ...PANELS_CLOSED_BY_ESCAPE]
      .map((id) => document.getElementById(id))
      .filter((panel) => panel?.hidden === false);
    selection.closeDetail();
    for (const panel of openPanels) panel!.hidden = true;
    if (openPanels.length > 0) event.preventDefault();
  });
}
