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
import { planAirfieldLights } from './airfield/airfield-lights';
import { kaohsiungLandsideRoadIds } from './landside/road-network';
import type { KaohsiungFeature } from './scene-data';
import { loungeOutlines } from './terminals/lounge-plan';

/** Light on the road in front of a terminal, centred at (x, z) and stretched along (dx, dz). */
type FrontageLight = Pick<ApronFloodlightPool, 'x' | 'z' | 'dx' | 'dz'>;

export type KaohsiungAirportLighting = {
  root: Group;
  navigation: SoftLights;
  masts: Group;
  pools: ApronFloodlightPool[];
  frontage: FrontageLight[];
  night(on: boolean): void;
  readonly enabled: boolean;
  lampCount: number;
  glassCount: number;
};

const AIRFIELD_LIGHT_LOOK = { size: 3, minPixels: 1.6, maxPixels: 9, brightness: 2.2 };
const MASTS = { max: 16, heightM: 26, gridSquareM: [120, 110], minWallDistanceM: 1 };
const APRON_POOL = { length: 115, width: 65, tint: [1, 0.88, 0.68] } as const;
const FRONTAGE_LIGHT = { length: 105, width: 28, tint: [1, 0.72, 0.4] } as const;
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

  const lamps = planAirfieldLights(data);
  const airfieldLights = createSoftLights(lamps, AIRFIELD_LIGHT_LOOK);
  airfieldLights.name = 'KHH runway and taxiway light sources';
  airfieldLights.userData.runtimeLighting = true;
  root.add(airfieldLights);

  const terminals = data.features.filter(({ kind }) => kind === 'terminal');
  const pools = planApronFloodlights(data, terminals);
  const masts = buildApronMasts(root, pools);
  masts.root.name = 'KHH illustrative apron floodlight masts';
  masts.root.userData.runtimeLighting = true;
  const frontage = planFrontageLights(data, terminals);
  const glass = [...new Set(GLASS.keys.flatMap((key) => model.materials[key] ?? []))];
  const lightSwitches = [
    masts.night,
    applyApronIllumination(model.materials.concrete, pools, APRON_POOL),
    ...['asphalt', 'paint'].map((key) => applyApronIllumination(model.materials[key], frontage, FRONTAGE_LIGHT)),
    ...glass.map(createGlassNightSwitch),
  ];

  let isOn: boolean | undefined;
  function setNight(on: boolean): void {
    if (on === isOn) return;
    isOn = on;
    airfieldLights.visible = on;
    model.groundLook?.setStreetLightLevel(on ? 1 : 0);
    for (const switchLight of lightSwitches) switchLight(on);
  }
  model.lights.add(({ street }) => setNight(street > MIN_STREET_LIGHT_LEVEL));

  const lighting: KaohsiungAirportLighting = {
    root,
    navigation: airfieldLights,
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

/** Plans one floodlight mast for each square of a grid that contains a stand. */
function planApronFloodlights(data: AirportSceneData, terminals: readonly SceneFeature[]): ApronFloodlightPool[] {
  const floodlightsBySquare = new Map<string, ApronFloodlightPool>();
  const lounges = loungeOutlines(data).map(({ points }) => points);
  const stands = data.features.filter(({ kind, center }) => kind === 'stand' && isPlanPoint(center));
  for (const stand of stands) {
    const [x, z] = stand.center;
    const [squareWidth, squareDepth] = MASTS.gridSquareM;
    const square = `${Math.floor(x / squareWidth)},${Math.floor(z / squareDepth)}`;
    if (floodlightsBySquare.has(square)) continue;
    const floodlight = planFloodlight(stand, data, terminals, lounges);
    if (floodlight) floodlightsBySquare.set(square, floodlight);
    if (floodlightsBySquare.size === MASTS.max) break;
  }
  return [...floodlightsBySquare.values()];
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
  const { length: distanceToWall, ux: directionX, uz: directionZ } = planLine(wall, center);
  if (distanceToWall < MASTS.minWallDistanceM) return undefined;
  try {
    const [mastX, mastZ] = findApronMastSpot(data, wall, directionX, directionZ, lounges);
    const [x, z] = center;
    return { gate: id, x, z, dx: directionX, dz: directionZ, source: [mastX, MASTS.heightM, mastZ] };
  } catch {
    // There is no room for a mast near this wall. The caller then tries the next stand in the same square of the grid.
    return undefined;
  }
}

/** Returns, for each terminal, the point of its outline that is nearest to `position`. */
function nearestPointsOfOutlines(terminals: readonly SceneFeature[], position: PlanPoint): PlanPoint[] {
  return terminals.flatMap(({ points }) =>
    points?.length ? [nearestPointOnPolyline([...points, points[0]], position).point] : [],
  );
}

/** Plans a light for each terminal, on the road in front of its doors. */
function planFrontageLights({ roads = [] }: AirportSceneData, terminals: readonly KaohsiungFeature[]): FrontageLight[] {
  const landsideRoads = roads.filter(({ id }) => kaohsiungLandsideRoadIds.has(String(id)));
  return terminals.flatMap(({ center, terminal_detail, domestic_detail }) => {
    const { frontage } = terminal_detail ?? domestic_detail ?? {};
    const frontageCentre = frontage ? midpoint(...frontage) : center;
    const roadPoints = landsideRoads.map(({ points }) => nearestPointOnPolyline(points, frontageCentre).point);
    const nearest = findNearest(roadPoints, frontageCentre);
    return nearest ? { x: nearest[0], z: nearest[1], ...EASTWARD } : [];
  });
}

function findNearest(points: Polyline, position: PlanPoint): PlanPoint | undefined {
  let nearest: PlanPoint | undefined;
  for (const point of points) {
    if (!nearest || distance(point, position) < distance(nearest, position)) nearest = point;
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
