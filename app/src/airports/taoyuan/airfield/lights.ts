import { Group, type Material, Mesh, type Object3D, SpotLight } from 'three';
import { offsetPoint, type PlanLine, type PlanPoint, planLine, pointsAlongPolyline } from '../../../core/plan';
import type { SlicedBuild } from '../../../scene/blocks/geometry/sliced-build';
import {
  applyApronIllumination,
  buildApronMasts,
  planGateFloodlightPools,
} from '../../../scene/blocks/lights/apron-floodlight-pools';
import { createSoftLights, type SoftLightSource } from '../../../scene/blocks/lights/soft-lights';
import type { DistanceFlags } from '../../../scene/contracts/drawing';
import type { AirportSceneData, SceneFeature, Taxiway } from '../../../scene/contracts/scene-data';
import type { SceneModel } from '../../../scene/contracts/scene-model';
import { t1RoofHeight } from '../terminals/t1-terminal';
import { planRunwayEdgeLights } from './details';

const RED = 0xff3024;
const WHITE = { edge: 0xfff4df, centre: 0xf2f5ff };
const AMBER = 0xffcc64;
const GREEN = 0x28ff75;
const TAXIWAY = { centre: 0x29e68b, edge: 0x3982ff };
const TAXIWAY_M = { every: 45, width: 23, edgeOffset: 1.5, centreY: 0.48, edgeY: 0.62, sameLightGrid: 2 };
const RUNWAY_M = { centreEvery: 15, y: 0.36, barEvery: 5, amberFromEnd: 600, redFromEnd: 300, mixedFromEnd: 900 };
const STRIP_MARGIN_M = 5;
const MAST_VISIBLE_M = 2500;

export type AirfieldNightLightOptions = {
  /** The airport's data. Each runway's `displaced` must be in the order of its end points. */
  data: AirportSceneData;
  groups: SceneModel['groups'];
  features: SceneModel['features'];
  /** The materials that the floodlights illuminate: [current apron, planned apron]. */
  apronMaterials: readonly Material[];
};

/** Adds all lights of the airfield. They stay off until `night(true)`. */
export function* addAirfieldNightLightsInSlices({
  data,
  groups,
  features,
  apronMaterials,
}: AirfieldNightLightOptions): SlicedBuild<{ night(on: boolean): void }> {
  const runways = data.features.filter((feature) => feature.kind === 'runway' && (feature.points?.length ?? 0) > 1);
  const runwayStrips = runways.map(createRunwayStrip);
  const lights = new Group();
  lights.name = 'Night runway and taxiway lighting';
  lights.userData.runtimeLighting = true;
  lights.add(
    createSoftLights([...runways.flatMap(planRunwayLights), ...planTaxiwayLights(data.taxiways, runwayStrips)], {
      size: 4.3,
      minPixels: 3.2,
      maxPixels: 11,
      brightness: 2.3,
    }),
  );
  groups.airfield.add(lights);
  yield;

  const switches: ((on: boolean) => void)[] = [];
  const lightGroups: Object3D[] = [lights];
  const pools = planGateFloodlightPools(data);
  yield;
  apronMaterials.forEach((material, i) => {
    const isPlannedApron = i === 1;
    const poolsOnApron = pools.filter(({ planned }) => planned === isPlannedApron);
    switches.push(applyApronIllumination(material, poolsOnApron));
  });
  for (const concourse of new Set(pools.map((pool) => pool.concourse!))) {
    const group = features.get(concourse);
    if (!group) continue;
    const masts = buildApronMasts(
      group,
      pools.filter((pool) => pool.concourse === concourse),
    );
    switches.push(masts.night);
    for (const part of masts.root.children) {
      if (part instanceof Mesh)
        Object.assign(part.userData, { maxCameraDistance: MAST_VISIBLE_M } satisfies DistanceFlags);
    }
    yield;
  }
  for (const build of [lightT2Arrivals, lightT1Roof]) {
    const group = build(features);
    if (group) lightGroups.push(group);
  }

  function setNight(on: boolean): void {
    for (const object of lightGroups) object.visible = on;
    for (const switchLights of switches) switchLights(on);
  }
  setNight(false);
  return { night: setNight };
}

type RunwayStrip = PlanLine & { width: number };

const createRunwayStrip = ({ points = [], width = 0 }: SceneFeature): RunwayStrip => ({
  ...planLine(points[0], points[points.length - 1]),
  width,
});

function planRunwayLights(runway: SceneFeature): SoftLightSource[] {
  const { toWorld, ux, uz, length, width } = createRunwayStrip(runway);
  const [fromStart, fromEnd] = runway.displaced ?? [0, 0];
  const createLight = (along: number, lateral: number, color: number, direction?: SoftLightSource['direction']) => {
    const [x, z] = toWorld(along, lateral);
    return { position: [x, RUNWAY_M.y, z], color, direction } satisfies SoftLightSource;
  };

  const edgeLightColorAt = (along: number) => {
    const isBeforeThreshold = along < fromStart || length - along < fromEnd;
    if (isBeforeThreshold) return RED;
    const isNearEnd = Math.min(along, length - along) < RUNWAY_M.amberFromEnd;
    return isNearEnd ? AMBER : WHITE.edge;
  };
  const lights: SoftLightSource[] = planRunwayEdgeLights(runway).map(({ station, position }) => ({
    position,
    color: edgeLightColorAt(station),
  }));

  for (let along = 0; along <= length; along += RUNWAY_M.centreEvery) {
    const distanceToEnd = Math.min(along, length - along);
    const isOddLight = Math.floor(distanceToEnd / RUNWAY_M.centreEvery) % 2 === 1;
    const isRed = distanceToEnd < RUNWAY_M.redFromEnd || (distanceToEnd < RUNWAY_M.mixedFromEnd && isOddLight);
    lights.push(createLight(along, 0, isRed ? RED : WHITE.centre));
  }

  // Threshold lights are green for aircraft that land over them, and red for those that come along the runway.
  for (const [along, inward] of [
    [fromStart, 1],
    [length - fromEnd, -1],
  ]) {
    for (let lateral = -width / 2; lateral <= width / 2; lateral += RUNWAY_M.barEvery) {
      const direction = [inward * ux, 0, inward * uz] as const;
      lights.push(createLight(along, lateral, RED, direction));
      lights.push(createLight(along, lateral, GREEN, [-direction[0], 0, -direction[2]]));
    }
  }
  return lights;
}

function planTaxiwayLights(taxiways: readonly Taxiway[], runwayStrips: readonly RunwayStrip[]): SoftLightSource[] {
  const lights: SoftLightSource[] = [];
  const occupiedKeys = new Set<string>();
  const addLight = ([x, z]: PlanPoint, y: number, color: number) => {
    const cell = [x, y, z].map((value) => Math.round(value / TAXIWAY_M.sameLightGrid));
    const key = `${color}:${cell}`;
    if (occupiedKeys.has(key)) return;
    occupiedKeys.add(key);
    lights.push({ position: [x, y, z], color });
  };
  for (const { points, width = TAXIWAY_M.width } of taxiways) {
    const side = width / 2 + TAXIWAY_M.edgeOffset;
    for (const { point, direction } of pointsAlongPolyline(points, 0, TAXIWAY_M.every)) {
      if (runwayStrips.some((strip) => isOnRunwayStrip(strip, point))) continue;
      addLight(point, TAXIWAY_M.centreY, TAXIWAY.centre);
      for (const right of [-side, side])
        addLight(offsetPoint(point, direction, 0, right), TAXIWAY_M.edgeY, TAXIWAY.edge);
    }
  }
  return lights;
}

function isOnRunwayStrip({ toLocal, length, width }: RunwayStrip, point: PlanPoint): boolean {
  const [along, across] = toLocal(point);
  return along >= 0 && along <= length && Math.abs(across) < width / 2 + STRIP_MARGIN_M;
}

type Spot = { position: [number, number, number]; target: [number, number, number] };

function lightT2Arrivals(features: SceneModel['features']): Group | undefined {
  const spots = [-52, 52].map((z): Spot => ({ position: [-88, 11.8, z], target: [-99, 0.1, z] }));
  return addSpots(features, 'T2', 'T2 warm arrivals roadway lighting', spots, () => {
    return new SpotLight(0xffd9a0, 7000, 95, 1.05, 0.9, 2);
  });
}

function lightT1Roof(features: SceneModel['features']): Group | undefined {
  const spots = [-1, 1].flatMap((side) =>
    [-70, 70].map((z): Spot => ({ position: [48 * side, 48, z], target: [10 * side, t1RoofHeight(10), 0.65 * z] })),
  );
  return addSpots(features, 'T1', 'T1 warm roof floodlights', spots, () => {
    return new SpotLight(0xffcc80, 18000, 170, 1.1, 1, 2);
  });
}

/**
 * Adds spot lights to a terminal's model, in the model's own coordinates. Returns undefined if there is no such model.
 */
function addSpots(
  features: SceneModel['features'],
  terminal: string,
  name: string,
  spots: readonly Spot[],
  createLight: () => SpotLight,
): Group | undefined {
  const body = features.get(terminal)?.children.find((child) => child.userData.terminalId === terminal);
  if (!body) return undefined;
  const group = new Group();
  group.name = name;
  group.userData.runtimeLighting = true;
  for (const { position, target } of spots) {
    const light = createLight();
    light.position.set(...position);
    light.target.position.set(...target);
    group.add(light, light.target);
  }
  body.add(group);
  return group;
}
