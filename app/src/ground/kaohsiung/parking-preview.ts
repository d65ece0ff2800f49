/*
 * Plays one estimated aircraft moving into or out of a Kaohsiung stand, controlled from a panel.
 * An action on the panel picks a planner, which turns an aircraft type and a stand into a start
 * pose, a sampler and perhaps a route, or gives null if the movement is impossible. The result is
 * kept as the current preview, which the handlers, the camera and `update` share. Each call of
 * `update` advances the sampler and passes its pose to the model, the engines and the status text.
 * A new type, stand or movement first removes the old preview.
 */
import {
  Box3,
  BufferGeometry,
  Group,
  Line,
  LineBasicMaterial,
  type Object3D,
  type PerspectiveCamera,
  Vector3,
} from 'three';
import type { AircraftModel } from '../../aircraft/aircraft-model';
import { updateAircraftEngines } from '../../aircraft/engines/fans';
import { createDepartureMotion } from '../../aircraft/motion/ground/departure-motion';
import type { RouteStation } from '../../aircraft/motion/ground/planner';
import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import { createTaxiMotion } from '../../aircraft/motion/ground/taxi-motion';
import { KMH_PER_MPS } from '../../aircraft/motion/motion-units';
import { aircraftFootprint, type Footprint } from '../../aircraft/placement/footprints';
import { aircraftFootprintOf } from '../../aircraft/placement/model-placement';
import type { AirportSceneData } from '../../scene/contracts/scene-data';
import { buildEstimatedAircraft, placeAircraft, removeEstimatedAircraft } from './estimate-aircraft';
import type { GroundMotionSample } from './hand-over/continuation-planning';
import { createDockingMotion, runInPoints } from './layout/docking-motion';
import { type KaohsiungStandLayout, NO_FOOTPRINTS } from './layout/stand-layout';
import { bindParkingPanel, type ParkingAction, type ParkingMovement, type StandRoutes } from './parking-panel';
import type { KaohsiungArrivalRoutes } from './routes/arrival-routes';
import type { KaohsiungDepartureRoutes } from './routes/departure-routes';
import { kaohsiungExtraStandJoins } from './routes/stand-joins';

/**
 * The optional members are absent when the page does not need the tool. `update` is there in both
 * cases, so a caller can run it without a check.
 */
export type KaohsiungParkingPreview = {
  root?: Object3D;
  section?: HTMLElement;
  update(dt: number): void;
  clear?(): void;
};

type KaohsiungParkingPreviewOptions = {
  data: Pick<AirportSceneData, 'meta' | 'capabilities'>;
  layout: KaohsiungStandLayout | null;
  approaches: KaohsiungArrivalRoutes | null;
  departures: KaohsiungDepartureRoutes | null;
  group: Object3D;
  container: HTMLElement | null;
  camera: Pick<PerspectiveCamera, 'aspect'>;
  moveCamera(point: readonly [number, number, number], distance?: number): void;
  /**
   * Asked again at each start and on each update with a preview, so it has to return the current
   * footprints. Without it, no place counts as occupied.
   */
  getOccupied?(): readonly Footprint[];
};

/**
 * `update` reads a missing `remaining` as 0 and shows the value only for movements with a route.
 */
type Sample = Omit<GroundMotionSample, 'blocked' | 'remaining'> & { remaining?: number };

type Movement = {
  start: GroundPose;
  /**
   * Takes the time step, not the total time, so the progress is kept in the sampler and each
   * movement needs its own.
   */
  sampler: { sample(dt: number, occupied: readonly Footprint[]): Sample };
  /** The camera shows all of `stationsInCameraView` when the movement starts. */
  route?: { name: string; stations: readonly RouteStation[]; stationsInCameraView: readonly RouteStation[] };
  /**
   * Footprints of the aircraft along the straight line into its stand. The aircraft only moves while all of them are
   * free.
   */
  footprintsAhead?: readonly Footprint[];
};
type Preview = Movement & {
  object: AircraftModel;
  standRef: string;
  line: RouteLine | null;
  hasReachedEnd: boolean;
};
type RouteLine = Line<BufferGeometry, LineBasicMaterial>;

const FIN_COLOR = 0x587e9e;
const LINE = { heightM: 0.3, color: 0x1686c4, opacity: 0.8 };
/** `visibleWidthPerDistance` is for a square screen. */
const CAMERA = { minDistanceM: 155, distancePerSize: 2, visibleWidthPerDistance: 0.6 };
/** The stand that is selected first for an aircraft type. */
const PREFERRED_STANDS = new Map(kaohsiungExtraStandJoins.map(({ model, stand }) => [model, stand]));
const MOVEMENT_NAMES: Record<ParkingMovement, string> = { play: '進位', taxi: '滑行', depart: '推出' };

/**
 * Tool for preview pages. Shows one simulated aircraft that rolls the last metres into a stand, taxies to the stand, or
 * is pushed back from it.
 */
export function createKaohsiungParkingPreview(options: KaohsiungParkingPreviewOptions): KaohsiungParkingPreview {
  const { data, layout, container } = options;
  const { observed_only: showsOnlyReportedAircraft, preview: isPreviewPage } = data.capabilities;
  // `observed_only` wins over `preview`, and a missing `preview` counts as off.
  const needsTool = data.meta.icao === 'RCKH' && isPreviewPage === true && !showsOnlyReportedAircraft;
  if (!needsTool || !layout || !container) return { update() {} };
  return bindParkingPreview(options, layout, container);
}

function bindParkingPreview(
  {
    approaches: arrivalRoutes,
    departures: departureRoutes,
    group,
    camera,
    moveCamera,
    getOccupied = () => NO_FOOTPRINTS,
  }: KaohsiungParkingPreviewOptions,
  layout: KaohsiungStandLayout,
  container: HTMLElement,
): KaohsiungParkingPreview {
  const root = new Group();
  root.name = 'KHH estimated stand docking preview';
  root.userData['modelEstimated'] = true;
  group.add(root);
  // The handlers use `standRoutes`, `currentPreview` and `PLANNERS`, which are declared further
  // down. They may therefore run only after this setup, and the first call stands at its end.
  const panel = bindParkingPanel(container, {
    onTypeChange: handleTypeChange,
    onStandChange: handleStandChange,
    onAction: handleAction,
  });
  let standRoutes: StandRoutes[] = [];
  let currentPreview: Preview | null = null;

  /** Plans the last straight metres into a stand. */
  function planRunIn(model: string, standRef: string, occupied: readonly Footprint[]): Movement | null {
    const stand = layout.stands.find(({ ref }) => ref === standRef);
    if (!stand) return null;
    const parking = layout.docking(model, stand, occupied);
    if (!parking) return null;
    const { approach: runIn, pose: parkedPose } = parking;
    const { yaw, u: direction } = parkedPose;
    // The run-in is straight, so the yaw and direction of the parked pose also hold at its start
    // and at each point between.
    return {
      start: { point: runIn.start, yaw },
      sampler: createDockingMotion(runIn),
      footprintsAhead: runInPoints(runIn).map((point) => aircraftFootprint(model, point, direction)),
    };
  }

  function planTaxiIn(model: string, standRef: string, occupied: readonly Footprint[]): Movement | null {
    const route = arrivalRoutes?.demonstration(model, standRef, occupied);
    if (!arrivalRoutes || !route) return null;
    const { stations } = route;
    return {
      start: arrivalRoutes.locate(route, 0),
      sampler: createTaxiMotion(route, arrivalRoutes),
      route: { name: 'Model estimated approach overlay', stations, stationsInCameraView: stations },
    };
  }

  function planDeparture(model: string, standRef: string, occupied: readonly Footprint[]): Movement | null {
    const plan = departureRoutes?.route(model, standRef, occupied);
    if (!departureRoutes || !plan) return null;
    const { stations, segments } = plan;
    const [pushback] = segments;
    // The line shows the whole departure, but the camera fits only the pushback. The taxi part
    // adds more than 50 m, which would make the aircraft look small at the start.
    return {
      start: departureRoutes.locate(plan, 0),
      sampler: createDepartureMotion(plan, departureRoutes),
      route: { name: 'Model estimated departure overlay', stations, stationsInCameraView: pushback.stations },
    };
  }

  // `satisfies` makes the compiler demand a planner for each movement and still keeps the exact
  // function types.
  const PLANNERS = { play: planRunIn, taxi: planTaxiIn, depart: planDeparture } satisfies Record<
    ParkingMovement,
    unknown
  >;

  function removePreview(): void {
    if (!currentPreview) return;
    const { line } = currentPreview;
    removeEstimatedAircraft(currentPreview);
    line?.removeFromParent();
    // Taking the line out of the scene does not free its GPU resources. Each line has its own
    // geometry and material, so disposing of them affects no other object.
    line?.geometry.dispose();
    line?.material.dispose();
    currentPreview = null;
  }

  /** Returns the stand that is selected first for an aircraft type. `usableRefs` are the stands where it can park. */
  function pickInitialStand(model: string, usableRefs: readonly string[]): string | undefined {
    // The preferred stand wins over the one now selected in the panel. If it is not usable, the
    // current stand stays, and failing that the first usable one is taken. The result is undefined
    // when the type fits nowhere.
    const preferredRef = PREFERRED_STANDS.get(model) ?? arrivalRoutes?.availableRefs(model)[0];
    const currentRef = panel.standRef();
    const firstChoice = [preferredRef, currentRef].find((ref) => ref !== undefined && usableRefs.includes(ref));
    return firstChoice ?? usableRefs[0];
  }

  function handleTypeChange(): void {
    removePreview();
    const model = panel.model();
    // No occupied footprints are passed here, so the list tells what is possible on an empty
    // apron. A movement offered by it can still be refused in `startMovement`, where other
    // aircraft count.
    standRoutes = layout.stands.map((stand) => ({
      ref: stand.ref,
      hasRunIn: layout.docking(model, stand) !== null,
      hasTaxiRoute: arrivalRoutes?.available(model, stand.ref) ?? false,
      hasDepartureRoute: departureRoutes?.available(model, stand.ref) ?? false,
    }));
    const usableRefs = standRoutes.filter(({ hasRunIn }) => hasRunIn).map(({ ref }) => ref);
    panel.listStands(standRoutes, pickInitialStand(model, usableRefs));
    panel.showAvailableRoutes(standRoutes);
    panel.showStatus(`${usableRefs.length}／${standRoutes.length} 個機位可播放最後進位；其餘保留空間限制。`);
  }

  function handleStandChange(): void {
    removePreview();
    panel.showAvailableRoutes(standRoutes);
    panel.showStatus(`${panel.standRef()} · 模型停點已選取，按播放進位查看。`);
  }

  function handleAction(action: ParkingAction): void {
    switch (action) {
      case 'focus':
        moveCameraToFit();
        break;
      case 'clear':
        removePreview();
        panel.showStatus('已移除停妥示意。');
        break;
      // Only movements remain here. A new action that is not a movement fails to compile until it
      // gets its own case.
      default:
        startMovement(action);
    }
  }

  function startMovement(kind: ParkingMovement): void {
    removePreview();
    const model = panel.model();
    const standRef = panel.standRef();
    const movement = PLANNERS[kind](model, standRef, getOccupied());
    if (!movement) {
      panel.showStatus('目前有航機占用或空間限制，保留原位，請稍後再試。');
      return;
    }

    const object = buildEstimatedAircraft(model, { standRef }, FIN_COLOR);
    placeAircraft(object, movement.start.point, movement.start.yaw);
    root.add(object);
    const line = movement.route ? buildRouteLine(movement.route.name, movement.route.stations) : null;
    if (line) root.add(line);
    // Has to be set before `moveCameraToFit`, which reads the preview from here and does nothing
    // without one.
    currentPreview = { ...movement, object, standRef, line, hasReachedEnd: false };
    panel.showStatus(`${standRef} · ${MOVEMENT_NAMES[kind]}（模型估算）`);
    moveCameraToFit();
  }

  /** Moves the camera so that it shows the route, or only the aircraft if it has no route or has reached the end. */
  function moveCameraToFit(): void {
    if (!currentPreview) return;
    const { object, route, hasReachedEnd } = currentPreview;
    // The copy matters because `getCenter` below writes into `target`. Without it, the aircraft
    // itself would jump to the middle of the route.
    const target = object.position.clone();
    let sizeM = Math.hypot(object.userData.profile.length, object.userData.profile.span);
    if (route && !hasReachedEnd) {
      const box = new Box3().setFromPoints(linePoints(route.stationsInCameraView));
      box.getCenter(target);
      // The aircraft's diagonal is added to that of the route because wings, nose and tail reach
      // beyond the stations.
      sizeM += box.min.distanceTo(box.max);
    }
    moveCamera(target.toArray(), cameraDistanceFor(sizeM, camera.aspect));
  }

  function update(dt: number): void {
    if (!currentPreview) return;
    const { object, sampler, route, footprintsAhead, standRef } = currentPreview;
    const occupied = getOccupied();
    // The planned movement already keeps clear of buildings, so only other aircraft can be in its way.
    const hasOtherAircraft = occupied.length > 0;
    const isPlaceTaken = (footprint: Footprint) => hasOtherAircraft && !layout.clear(footprint, occupied);
    object.visible = !isPlaceTaken(aircraftFootprintOf(object));
    // Returning before `sample` stops the movement's clock, so the aircraft later reappears where
    // it was hidden.
    if (!object.visible) {
      panel.showStatus('觀測航機優先 · 示意等待');
      return;
    }
    // The list is fixed at the start, so an occupied point behind the aircraft also stops it.
    // Movements without this list get `occupied` through their sampler instead.
    if (footprintsAhead?.some(isPlaceTaken)) {
      panel.showStatus('航機占用 · 示意暫停');
      return;
    }

    const { point, yaw, speed, parked, finished, pushStopped, phase, remaining = 0 } = sampler.sample(dt, occupied);
    placeAircraft(object, point, yaw);
    const hasEnded = Boolean(parked || finished);
    // The flag lets the camera close in on the aircraft just once, so later frames leave the view
    // alone. It is set before the call because `moveCameraToFit` reads it to choose between route
    // and aircraft.
    if (route && hasEnded && !currentPreview.hasReachedEnd) {
      currentPreview.hasReachedEnd = true;
      moveCameraToFit();
    }
    const isStandingStill = hasEnded || Boolean(pushStopped);
    updateAircraftEngines(object, {
      ground: true,
      onApron: true,
      inferredParked: isStandingStill,
      engineRunning: !isStandingStill,
      speed: speed * KMH_PER_MPS,
      dt,
    });
    // Rounded up, so 0.4 m left still reads as 1 m.
    const remainingText = route && !hasEnded ? ` · 剩餘 ${Math.ceil(remaining)} m` : '';
    panel.showStatus(`${standRef} · ${phase}${remainingText}`);
  }

  handleTypeChange();
  return { root, section: panel.section, update, clear: removePreview };
}

/** Returns the distance from which the camera shows something of this size completely, also on a narrow screen. */
function cameraDistanceFor(sizeM: number, aspect: number): number {
  // A narrow screen shows less width, so the distance grows as `aspect` falls. For a size of 50 m
  // and an aspect of 0.5, this gives 50 / 0.3 ≈ 167 m, which exceeds both the minimum of 155 m and
  // 2 × 50 = 100 m.
  const distanceToFitWidth = sizeM / (CAMERA.visibleWidthPerDistance * aspect);
  return Math.max(CAMERA.minDistanceM, CAMERA.distancePerSize * sizeM, distanceToFitWidth);
}

const linePoints = (stations: readonly RouteStation[]): Vector3[] =>
  stations.map(({ point: [x, z] }) => new Vector3(x, LINE.heightM, z));

function buildRouteLine(name: string, stations: readonly RouteStation[]): RouteLine {
  // three.js applies `opacity` only when `transparent` is set.
  const material = new LineBasicMaterial({ color: LINE.color, opacity: LINE.opacity, transparent: true });
  const line = new Line(new BufferGeometry().setFromPoints(linePoints(stations)), material);
  line.name = name;
  line.userData['modelEstimated'] = true;
  return line;
}
