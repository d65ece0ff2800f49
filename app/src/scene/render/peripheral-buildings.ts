/*
 * Switches outlying buildings between their full model, plain prisms and nothing. The buildings
 * are picked once, at creation; after that, `update` is meant to be called again and again and
 * does a full pass only when the interval has passed or something urgent changed. A pass chooses a
 * state for each building, builds its prisms on first need and then sets the visibility of two
 * groups. The stored state also decides which limits apply next time, so it must match what is
 * shown. `dispose` puts the original children back.
 */
import { Group, MathUtils, Mesh, MeshStandardMaterial, type Object3D, type PerspectiveCamera, Vector3 } from 'three';
import { AIRPORT_FACTS } from '../../airports/facts';
import { distance } from '../../core/plan';
import { buildPrismGeometry } from '../blocks/buildings/footprints';
import type { RenderProfile } from '../contracts/render-profile';
import type { AirportSceneData, SceneFeature } from '../contracts/scene-data';
import type { SceneModel } from '../contracts/scene-model';
import { hasFacadeShader } from './plain-meshes';

export type PeripheralBuildingOptions = {
  airport: Pick<SceneModel, 'features'>;
  data: Pick<AirportSceneData, 'meta' | 'features'>;
  camera: PerspectiveCamera;
  /** The point that the camera orbits. */
  focus: Vector3;
  /**
   * Compared by identity, so it should return the same object until the profile changes. A new
   * object on each call would defeat the update interval.
   */
  profile(): RenderProfile;
  /** Height of the viewport, pixels. */
  height?(): number;
  /** Whether a feature is selected or followed. It then keeps its full detail. */
  isFocused?(featureId: string): boolean;
};
export type PeripheralBuildingLod = ReturnType<typeof createPeripheralBuildingLod>;

type DetailState = 'full' | 'simple' | 'hidden';
type PeripheralBuilding = {
  object: Object3D;
  feature: SceneFeature;
  /** The building's largest dimension, metres. */
  extent: number;
  centre: Vector3;
  state: DetailState;
  isFocused: boolean;
  /**
   * Missing until the building first leaves full detail. From then on, the object's original
   * children live in `detail`.
   */
  groups?: { detail: Group; simplified: Group };
};

const INTERVAL_MS = 200;
const SIMPLIFIED_FORMS_PER_UPDATE = 2;
const DEFAULT_HEIGHT_M = 10;
const TERMINAL_PARTS = /^(T1-|T2-|T3-|T2N|T2S)/;
const CORE_KINDS = new Set(['terminal', 'concourse', 'connector', 'tower']);
const CORE_RADIUS_M = 220;
/**
 * Distance from which buildings are hidden, as a multiple of the profile's `surroundingsDistance`. This limit and the
 * next ones have two values, so that no building flickers: one to begin a state (`enter`) and one to end it (`leave`).
 */
const HIDDEN_BEYOND = { leave: 0.92, enter: 1.08 };
/**
 * Measured from the camera, while hiding is measured from the focus. A building becomes simple
 * only if it passes both this limit and the one in pixels.
 */
const SIMPLE_BEYOND_M = { leave: 1000, enter: 1200 };
const SIMPLE_BELOW_PX = { leave: 230, enter: 180 };

/**
 * Draws an airport's outlying buildings as plain blocks while they are far away or small, and hides them when they are
 * very far away.
 */
export function createPeripheralBuildingLod({
  airport,
  data,
  camera,
  focus,
  profile,
  height = () => globalThis.innerHeight || 900,
  isFocused = () => false,
}: PeripheralBuildingOptions) {
  const buildings = AIRPORT_FACTS[data.meta.icao].simplifiesDistantBuildings
    ? findPeripheralBuildings(data.features, airport.features)
    : [];
  // Changed in place by each pass, so a caller who wants to compare two updates must copy it.
  const stats = { registered: buildings.length, full: buildings.length, simple: 0, hidden: 0 };
  const material = new MeshStandardMaterial({ color: 0xd2d7d6, roughness: 0.95 });
  let lastUpdate = -Infinity;
  let lastProfile: RenderProfile | undefined;

  function update(now: number): void {
    const currentProfile = profile();
    let isUrgent = currentProfile !== lastProfile;
    // Runs on every call, before the interval check, so that a newly focused building regains its
    // detail without delay.
    for (const building of buildings) {
      const isNowFocused = isFocused(building.feature.id);
      if (isNowFocused !== building.isFocused) isUrgent = true;
      building.isFocused = isNowFocused;
    }
    if (!isUrgent && now - lastUpdate < INTERVAL_MS) return;
    lastUpdate = now;
    lastProfile = currentProfile;

    // Without a distance, every building is shown in full, including those that are simple or
    // hidden now.
    const maxDistanceM = currentProfile.detailCulling === false ? undefined : currentProfile.surroundingsDistance;
    // With a field of view of 38° and a viewport of 800 pixels, this is about 1162. A building of
    // 20 m seen from 1300 m then measures about 18 pixels.
    const pixelsAtOneMetre = height() / (2 * Math.tan(MathUtils.degToRad(camera.fov) / 2));
    let newFormCount = 0;
    stats.full = stats.simple = stats.hidden = 0;
    for (const building of buildings) {
      let state: DetailState =
        maxDistanceM && !building.isFocused ? chooseState(building, maxDistanceM, pixelsAtOneMetre) : 'full';
      // Hiding needs the groups too, because it works by switching both of them off. The limit per
      // update spreads the cost of building geometry.
      if (state !== 'full' && !building.groups) {
        if (newFormCount < SIMPLIFIED_FORMS_PER_UPDATE) {
          building.groups = addSimplifiedForm(building, material);
          newFormCount += 1;
        } else {
          state = 'full'; // a later update adds the simplified form
        }
      }
      applyState(building, state);
      stats[state] += 1;
    }
  }

  function chooseState(
    { centre, extent, state }: PeripheralBuilding,
    maxDistanceM: number,
    pixelsAtOneMetre: number,
  ): DetailState {
    const focusDistance = Math.hypot(centre.x - focus.x, centre.z - focus.z);
    // With a distance of 3000 m, a building disappears beyond 3240 m and returns within 2760 m,
    // plus half its extent in both cases.
    const hiddenBeyondM = maxDistanceM * HIDDEN_BEYOND[state === 'hidden' ? 'leave' : 'enter'];
    if (focusDistance > hiddenBeyondM + extent / 2) return 'hidden';

    const cameraDistance = Math.max(1, camera.position.distanceTo(centre));
    const sizePx = (extent * pixelsAtOneMetre) / cameraDistance;
    // A hidden building that returns is judged by the `enter` limits, like one in full detail.
    const limit = state === 'simple' ? 'leave' : 'enter';
    const isSmall = cameraDistance > SIMPLE_BEYOND_M[limit] && sizePx < SIMPLE_BELOW_PX[limit];
    return isSmall ? 'simple' : 'full';
  }

  function dispose(): void {
    // Emptying the list makes a later `update` or a second `dispose` harmless.
    for (const { object, groups } of buildings.splice(0)) {
      if (!groups) continue;
      object.remove(groups.detail, groups.simplified);
      // The spread copies the list first, since `add` takes each child out of `detail` while it
      // runs. Geometry of the original meshes is not disposed, as it belongs to the model.
      object.add(...groups.detail.children);
      for (const block of groups.simplified.children as Mesh[]) block.geometry.dispose();
    }
    material.dispose();
  }

  return { stats, update, dispose };
}

function findPeripheralBuildings(
  features: readonly SceneFeature[],
  objects: SceneModel['features'],
): PeripheralBuilding[] {
  const coreBuildings = features.filter(({ kind }) => CORE_KINDS.has(kind));
  const buildings: PeripheralBuilding[] = [];
  for (const feature of features) {
    const { id, kind, points, center } = feature;
    const object = objects.get(id);
    const isPeripheral =
      (kind === 'building' || kind === 'hangar') &&
      !TERMINAL_PARTS.test(id) &&
      !coreBuildings.some((part) => distance(part.center, center) <= CORE_RADIUS_M);
    // An object without children has no detail that could be moved into a group.
    if (!isPeripheral || !points?.length || !center || !object?.children.length || hasGeneratedFacade(object)) continue;
    const height = feature.height ?? DEFAULT_HEIGHT_M;
    buildings.push({
      object,
      feature,
      extent: Math.max(extentAlong(points, 0), extentAlong(points, 1), height),
      centre: new Vector3(center[0], height / 2, center[1]),
      state: 'full',
      isFocused: false,
    });
  }
  return buildings;
}

/**
 * Needs at least one point, which the caller has checked; an empty list would give -Infinity.
 */
function extentAlong(points: readonly (readonly number[])[], axis: 0 | 1): number {
  const values = points.map((point) => point[axis]!);
  return Math.max(...values) - Math.min(...values);
}

/**
 * Whether a building has a generated facade. `applyFacilityFacades` has already given such buildings a simplified form.
 */
function hasGeneratedFacade(object: Object3D): boolean {
  let isFound = false;
  object.traverse((part) => {
    const { material = [] } = part as Partial<Mesh>;
    if ([material].flat().some(hasFacadeShader)) isFound = true;
  });
  return isFound;
}

function addSimplifiedForm(
  { object, feature }: PeripheralBuilding,
  material: MeshStandardMaterial,
): { detail: Group; simplified: Group } {
  const detail = new Group();
  detail.name = 'Peripheral building full detail';
  detail.add(...object.children);
  const simplified = new Group();
  simplified.name = 'Peripheral building footprint LOD';
  // Matches the state `full` that the building still has, so that `applyState` sees a change and
  // switches the groups.
  simplified.visible = false;
  for (const part of feature.parts ?? [feature]) {
    // A part without an outline of its own takes that of the whole building.
    const points = part.points ?? feature.points!;
    if (points.length < 3) continue;
    // Low or flat parts become 2 m high. A part without a height takes the building's, such as 12
    // m, and 10 m if that is missing too.
    const top = Math.max(2, part.height ?? feature.height ?? DEFAULT_HEIGHT_M);
    const block = new Mesh(buildPrismGeometry(points, 0, top), material);
    block.userData['featureId'] = feature.id;
    simplified.add(block);
  }
  object.add(detail, simplified);
  return { detail, simplified };
}

function applyState(building: PeripheralBuilding, state: DetailState): void {
  // Also protects the lines below: a building without groups is still `full` and is only ever
  // given that state, so it returns here.
  if (building.state === state) return;
  building.state = state;
  building.groups!.detail.visible = state === 'full';
  building.groups!.simplified.visible = state === 'simple';
}
