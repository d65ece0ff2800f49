import type { Group, Material, MeshStandardMaterial } from 'three';
import {
  distance,
  isPlanPoint,
  midpoint,
  nearestPointOnPolyline,
  type PlanPoint,
  type Polyline,
  planLine,
} from '../../core/plan';
import { addGroup } from '../../scene/blocks/geometry/scene-objects';
import {
  type ApronFloodlightPool,
  applyApronIllumination,
  buildApronMasts,
  findApronMastSpot,
} from '../../scene/blocks/lights/apron-floodlight-pools';
import { createSoftLights, type SoftLights } from '../../scene/blocks/lights/soft-lights';
import type { AirportSceneData, SceneFeature } from '../../scene/contracts/scene-data';
import type { SceneModel } from '../../scene/contracts/scene-model';
import { planNavigationLights } from './airfield/navigation-lights';
import { kaohsiungLandsideRoadIds } from './landside/road-network';
import type { KaohsiungFeature } from './scene-data';
import { loungeOutlines } from './terminals/lounge-plan';

type FrontagePool = Pick<ApronFloodlightPool, 'x' | 'z' | 'dx' | 'dz'>;

export type KaohsiungAirportLighting = {
  root: Group;
  navigation: SoftLights;
  masts: Group;
  pools: ApronFloodlightPool[];
  frontage: FrontagePool[];
  night(on: boolean): void;
  readonly enabled: boolean;
  lampCount: number;
  glassCount: number;
};

const NAVIGATION_LOOK = { size: 3, minPixels: 1.6, maxPixels: 9, brightness: 2.2 };
const MASTS = { max: 16, heightM: 26, cellM: [120, 110], minWallDistanceM: 1 };
const APRON_POOL = { length: 115, width: 65, tint: [1, 0.88, 0.68] } as const;
const FRONTAGE_POOL = { length: 105, width: 28, tint: [1, 0.72, 0.4] } as const;
const GLASS = { keys: ['terminalGlass', 'domesticGlass', 'concourseGlass'], color: 0xffdba6, intensity: 0.5 };
/** The direction of the roads in front of the terminals. */
const EASTWARD = { dx: 1, dz: 0 };
const MIN_STREET_LIGHT_LEVEL = 0.1;

/**
 * Adds the night lighting of runways, taxiways, aprons, forecourts and the terminals' windows. `buildKaohsiung` has
 * already built further runway lights.
 */
export function addKaohsiungAirportLighting(model: SceneModel, data: AirportSceneData): KaohsiungAirportLighting {
  if (data.meta.icao !== 'RCKH') throw new Error('KHH airport lighting scope required');
  if (model.airportLighting) return model.airportLighting as KaohsiungAirportLighting;
  const root = addGroup(model.groups.airfield, 'Kaohsiung airport night lighting', {
    runtimeLighting: true,
    accuracy: 'Mapped runways, taxiways and stand areas; lamp positions and brightness are visual estimates',
  });

  const lamps = planNavigationLights(data);
  const navigation = createSoftLights(lamps, NAVIGATION_LOOK);
  navigation.name = 'KHH runway and taxiway light sources';
  navigation.userData.runtimeLighting = true;
  root.add(navigation);

  const terminals = data.features.filter(({ kind }) => kind === 'terminal');
  const pools = planApronFloodlights(data, terminals);
  const masts = buildApronMasts(root, pools);
  masts.root.name = 'KHH illustrative apron floodlight masts';
  masts.root.userData.runtimeLighting = true;
  const frontage = planFrontagePools(data, terminals);
  const glass = [...new Set(GLASS.keys.flatMap((key) => model.materials[key] ?? []))];
  const lightSwitches = [
    masts.night,
    applyApronIllumination(model.materials.concrete, pools, APRON_POOL),
    ...['asphalt', 'paint'].map((key) => applyApronIllumination(model.materials[key], frontage, FRONTAGE_POOL)),
    ...glass.map(createGlassNightSwitch),
  ];

  let isOn: boolean | undefined;
  function setNight(on: boolean): void {
    if (on === isOn) return;
    isOn = on;
    navigation.visible = on;
    model.groundLook?.setStreetLightLevel(on ? 1 : 0);
    for (const switchLight of lightSwitches) switchLight(on);
  }
  model.lights.add(({ street }) => setNight(street > MIN_STREET_LIGHT_LEVEL));

  const lighting: KaohsiungAirportLighting = {
    root,
    navigation,
    masts: masts.root,
    pools,
    frontage,
    night: setNight,
    get enabled() {
      return isOn === true;
    },
    lampCount: lamps.length,
    glassCount: glass.length,
  };
  model.airportLighting = lighting;
  return lighting;
}

/** Plans one floodlight mast for each cell of the apron that holds a stand. */
function planApronFloodlights(data: AirportSceneData, terminals: readonly SceneFeature[]): ApronFloodlightPool[] {
  const floodlightsByCell = new Map<string, ApronFloodlightPool>();
  const lounges = loungeOutlines(data).map(({ points }) => points);
  const stands = data.features.filter(({ kind, center }) => kind === 'stand' && isPlanPoint(center));
  for (const stand of stands) {
    const [x, z] = stand.center;
    const cell = `${Math.floor(x / MASTS.cellM[0])},${Math.floor(z / MASTS.cellM[1])}`;
    if (floodlightsByCell.has(cell)) continue;
    const floodlight = planFloodlight(stand, data, terminals, lounges);
    if (floodlight) floodlightsByCell.set(cell, floodlight);
    if (floodlightsByCell.size === MASTS.max) break;
  }
  return [...floodlightsByCell.values()];
}

/** Plans a mast at the terminal nearest to a stand. Returns undefined if there is no room for it. */
function planFloodlight(
  { id, center }: SceneFeature,
  data: AirportSceneData,
  terminals: readonly SceneFeature[],
  lounges: readonly Polyline[],
): ApronFloodlightPool | undefined {
  const wall = findNearest(nearestPointsOfOutlines(terminals, center), center);
  if (!wall) return undefined;
  const { length: distanceToWall, ux: dx, uz: dz } = planLine(wall, center);
  if (distanceToWall < MASTS.minWallDistanceM) return undefined;
  try {
    const [mastX, mastZ] = findApronMastSpot(data, wall, dx, dz, lounges);
    return { gate: id, x: center[0], z: center[1], dx, dz, source: [mastX, MASTS.heightM, mastZ] };
  } catch {
    return undefined; // no free ground near the wall; another stand of the same cell may have some
  }
}

/** Returns, for each terminal, the point of its outline that is nearest to `place`. */
function nearestPointsOfOutlines(terminals: readonly SceneFeature[], place: PlanPoint): PlanPoint[] {
  return terminals.flatMap(({ points }) =>
    points?.length ? [nearestPointOnPolyline([...points, points[0]], place).point] : [],
  );
}

/** Plans a pool of light for each terminal, on the road in front of its doors. */
function planFrontagePools({ roads = [] }: AirportSceneData, terminals: readonly KaohsiungFeature[]): FrontagePool[] {
  const landsideRoads = roads.filter(({ id }) => kaohsiungLandsideRoadIds.has(String(id)));
  return terminals.flatMap(({ center, terminal_detail, domestic_detail }) => {
    const { frontage } = terminal_detail ?? domestic_detail ?? {};
    const frontageCentre = frontage ? midpoint(...frontage) : center;
    const roadPoints = landsideRoads.map(({ points }) => nearestPointOnPolyline(points, frontageCentre).point);
    const nearest = findNearest(roadPoints, frontageCentre);
    return nearest ? { x: nearest[0], z: nearest[1], ...EASTWARD } : [];
  });
}

function findNearest(points: Polyline, place: PlanPoint): PlanPoint | undefined {
  let nearest: PlanPoint | undefined;
  for (const point of points) {
    if (!nearest || distance(point, place) < distance(nearest, place)) nearest = point;
  }
  return nearest;
}

/** Returns a function that makes glass glow warmly at night, and restores its own emissive colour by day. */
function createGlassNightSwitch(material: Material): (on: boolean) => void {
  const glass = material as MeshStandardMaterial;
  const daylight = { color: glass.emissive.clone(), intensity: glass.emissiveIntensity };
  return (on) => {
    const { color, intensity } = on ? GLASS : daylight;
    glass.emissive.set(color);
    glass.emissiveIntensity = intensity;
  };
}
