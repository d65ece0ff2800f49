/*
 * Builds an airport's scene in the browser from fetched data and puts aircraft into it.
 * `buildAirportScene` picks a model builder and a surroundings builder by airport code and runs
 * them in that order on one shared model. Aircraft are made separately: `parkAircraft` fills
 * stands near a point and `placeAircraft` puts a single aircraft at a given pose, both through
 * `buildAirliner`. They return objects that the caller has to add to the scene, and they need to
 * be told whether it is night, since the scene's own `night` switch does not reach them.
 */
import { Color, Group, MathUtils, type Object3D, SpotLight } from 'three';
import { updateAircraftLights } from '../../../app/src/aircraft/aircraft-lights';
import { buildAircraftModel } from '../../../app/src/aircraft/aircraft-model';
import { poseLandingGear } from '../../../app/src/aircraft/gear/motion';
import type { Footprint } from '../../../app/src/aircraft/placement/footprints';
import { createStandPlacer } from '../../../app/src/aircraft/placement/stand-placement';
import { addKaohsiungAirportLighting } from '../../../app/src/airports/kaohsiung/airport-lighting';
import { buildKaohsiung } from '../../../app/src/airports/kaohsiung/build-kaohsiung';
import { attachKaohsiungCity } from '../../../app/src/airports/kaohsiung/city/city';
import { checkKaohsiungCityFiles } from '../../../app/src/airports/kaohsiung/city/files';
import { attachKaohsiungSurroundings } from '../../../app/src/airports/kaohsiung/surroundings/surroundings';
import { buildSongshan } from '../../../app/src/airports/songshan/build-songshan';
import type { LandmarkSite } from '../../../app/src/airports/songshan/scene-data';
import { buildTaichung } from '../../../app/src/airports/taichung/build-taichung';
import type { TaichungSurroundingsData } from '../../../app/src/airports/taichung/surroundings/data';
import { buildTaoyuan } from '../../../app/src/airports/taoyuan/build-taoyuan';
import { attachTaoyuanSurroundingsAsync } from '../../../app/src/airports/taoyuan/surroundings/surroundings';
import { taoyuanTerrainPair } from '../../../app/src/airports/taoyuan/surroundings/terrain';
import type { AirportCode } from '../../../app/src/core/capabilities';
import type { PlanBounds } from '../../../app/src/core/plan';
import { airlineBrands } from '../../../app/src/flights/brand-table';
import { buildContextBuildingsAsync } from '../../../app/src/scene/blocks/buildings/context-buildings';
import { type BuildingReview, setBuildingReview } from '../../../app/src/scene/blocks/buildings/review';
import { addMotorwayLighting } from '../../../app/src/scene/blocks/lights/motorway-lighting';
import type { AirportSceneData, SceneFeature } from '../../../app/src/scene/contracts/scene-data';
import type { SceneModel } from '../../../app/src/scene/contracts/scene-model';
import { applyFacilityFacades } from '../../../app/src/scene/render/facility-facades';
import { paintFin } from './fin-paint';

const EVERYWHERE: PlanBounds = [-20_000, 20_000, -20_000, 20_000];

export type AirportScene = { root: Object3D; night(on: boolean): void };

/** Builds an airport's scene as its page does. The returned `night` switches the lamps on or off. */
export async function buildAirportScene(icao: AirportCode): Promise<AirportScene & { data: AirportSceneData }> {
  const data = (await fetchJson(`/build/packages/${icao}/airport.json`)) as AirportSceneData;
  // The review is not passed to the builders as an argument, so it has to be set before they run.
  // It is set for each airport, also to `undefined`, so that the facts of one airport do not stay
  // in force for the next.
  setBuildingReview(await fetchBuildingReview(icao));
  const model = await MODEL_BUILDERS[icao](data);
  applyFacilityFacades(model, data);
  await SURROUNDINGS_BUILDERS[icao](model, data);
  // Comes after the facades and surroundings, so that the scenario is applied to the complete
  // model.
  model.scenario(data.capabilities.default_scenario);
  return {
    root: model.root,
    data,
    night: model.night,
  };
}

/**
 * Returns `unknown`, so each caller has to name the shape it expects.
 */
const fetchJson = async (path: string): Promise<unknown> => (await fetch(path)).json();

/**
 * Fetches the facts that give an airport's buildings their colours and windows. Taoyuan's data contains them already.
 */
async function fetchBuildingReview(icao: AirportCode): Promise<BuildingReview | undefined> {
  if (icao === 'RCTP') return undefined;
  return (await fetchJson(`/build/static/data/context-facade-tags-${icao}.json`)) as BuildingReview;
}

async function buildTaipei(data: AirportSceneData): Promise<SceneModel> {
  const { sites } = (await fetchJson('/build/static/data/taipei-landmark-sites.json')) as { sites: LandmarkSite[] };
  return buildSongshan(data, { landmarkSites: sites });
}

/**
 * A builder may return a model or a promise of one; `buildAirportScene` awaits the result in both
 * cases.
 */
const MODEL_BUILDERS: Record<AirportCode, (data: AirportSceneData) => SceneModel | Promise<SceneModel>> = {
  // `addBuildingsAroundTaoyuan` adds the buildings, with windows
  RCTP: (data) => buildTaoyuan({ ...data, context: [] }),
  RCSS: buildTaipei,
  RCKH: (data) => buildKaohsiung(data, {}),
  async RCMQ(data) {
    // `fetch` unpacks the file only if the server sends it with `Content-Encoding: gzip`; without
    // that header, `json()` would fail on the compressed bytes.
    const surroundings = (await fetchJson(
      '/build/static/airports/RCMQ/surroundings.json.gz',
    )) as TaichungSurroundingsData;
    return buildTaichung(data, { surroundings });
  },
};

const addMotorwayLamps = (model: SceneModel, data: AirportSceneData) =>
  addMotorwayLighting(model, data, { centers: [[0, 0]] });

const SURROUNDINGS_BUILDERS: Record<AirportCode, (model: SceneModel, data: AirportSceneData) => unknown> = {
  async RCTP(model, data) {
    await addBuildingsAroundTaoyuan(model, data);
    await addTaoyuanSurroundings(model, data);
  },
  RCSS: addMotorwayLamps,
  async RCKH(model, data) {
    await addKaohsiungSurroundings(model, data);
    addMotorwayLamps(model, data);
  },
  RCMQ: addMotorwayLamps,
};

/** Adds the mapped buildings around Taoyuan's airport, except where the airport's own buildings stand. */
async function addBuildingsAroundTaoyuan(
  model: SceneModel,
  { context, features, parking, meta }: AirportSceneData,
): Promise<void> {
  // Runways, gates and stands are not buildings. The areas in `parking` are excluded separately
  // below.
  const airportBuildings = features.filter(({ kind }) => !['runway', 'gate', 'stand'].includes(kind));
  const occupiedAreas = airportBuildings
    .flatMap(({ parts, points }) => (parts ? parts.map((part) => part.points) : [points]))
    .filter((points) => points !== undefined);
  // The `setTimeout` promise lets the browser handle other tasks between portions of the work.
  const contextBuildings = await buildContextBuildingsAsync(
    model.groups.buildings,
    context,
    {
      facadePilot: { bounds: EVERYWHERE }, // where buildings have detailed facades
      sparseLighting: true,
      unlitAreas: meta.airport_boundary ? [meta.airport_boundary.points] : [],
      exclude: [...occupiedAreas, ...parking.map(({ points }) => points)],
    },
    { yieldControl: () => new Promise((resolve) => setTimeout(resolve)) },
  );
  model.lights.add(contextBuildings.lighting);
}

/**
 * One file feeds both functions, so its type has to satisfy the parameters of both.
 */
type TaoyuanSurroundings = Parameters<typeof attachTaoyuanSurroundingsAsync>[2] &
  Parameters<typeof taoyuanTerrainPair>[0];

async function addTaoyuanSurroundings(model: SceneModel, data: AirportSceneData): Promise<void> {
  const surroundings = (await fetchJson('/build/static/data/taoyuan-surroundings.json')) as TaoyuanSurroundings;
  await attachTaoyuanSurroundingsAsync(model, data, surroundings, {
    terrainPair: taoyuanTerrainPair(surroundings),
    yieldControl: () => new Promise((resolve) => setTimeout(resolve)),
    onProgress() {},
    facadePilot: { bounds: surroundings.meta.bounds }, // where buildings have detailed facades
  });
}

async function addKaohsiungSurroundings(model: SceneModel, data: AirportSceneData): Promise<void> {
  // All three files are loaded and checked before the first attach call, so a failed download adds
  // none of the surroundings.
  const { city, elevation, horizon } = checkKaohsiungCityFiles(
    await fetchJson('/build/static/data/kaohsiung-city.json'),
    await fetchJson('/build/static/data/kaohsiung-city-elevation.json'),
    await fetchJson('/build/static/data/kaohsiung-horizon.json'),
  );
  attachKaohsiungSurroundings(model, data);
  attachKaohsiungCity(model, data, city, elevation, horizon);
  addKaohsiungAirportLighting(model, data);
}

type Airliner = readonly [type: string, iata: string];
// Aircraft types and airlines that are common in Taiwan, the largest types first. Each stand takes the next list, and
// gets the first aircraft of it that fits.
const FLEETS: readonly (readonly Airliner[])[] = [
  [
    ['B77W', 'BR'],
    ['A333', 'BR'],
    ['A321', 'BR'],
    ['AT76', 'B7'],
  ],
  [
    ['A359', 'CI'],
    ['A333', 'CI'],
    ['A21N', 'CI'],
    ['B738', 'CI'],
    ['AT76', 'AE'],
  ],
  [
    ['A339', 'JX'],
    ['A21N', 'JX'],
    ['A320', 'JX'],
    ['AT76', 'B7'],
  ],
  [
    ['A359', 'SQ'],
    ['B789', 'NH'],
    ['A21N', 'CI'],
    ['A320', 'IT'],
    ['AT76', 'AE'],
  ],
  [
    ['B789', 'JL'],
    ['A333', 'CX'],
    ['A21N', 'MM'],
    ['A320', 'TR'],
    ['AT76', 'B7'],
  ],
  [
    ['B77W', 'KE'],
    ['A333', 'TG'],
    ['B738', '7C'],
    ['A320', 'IT'],
    ['AT76', 'AE'],
  ],
];

/**
 * `count` is an upper limit: fewer aircraft are parked when too few stands have room.
 */
export type Parking = { near: readonly [x: number, z: number]; count: number };

/** Parks aircraft at the stands nearest to a point. */
export async function parkAircraft(data: AirportSceneData, { near, count }: Parking, night: boolean): Promise<Group> {
  const placer = createStandPlacer(data);
  const metresAway = ({ stand, center }: SceneFeature) => {
    const [x, z] = stand ?? center;
    return Math.hypot(x - near[0], z - near[1]);
  };
  // Gates with `candidate_stands` are left out, because their stands are features of their own.
  const stands = data.features.filter(
    ({ kind, candidate_stands }) => kind === 'stand' || (kind === 'gate' && !candidate_stands),
  );
  // `filter` made a new array, so sorting in place leaves the order of `data.features` alone.
  stands.sort((a, b) => metresAway(a) - metresAway(b));
  const parked = new Group();
  const occupied: Footprint[] = [];
  // The index also counts stands that stay empty. With six lists, the stands at 0 and 6 both start
  // with the B77W of BR; if that does not fit, they try the A333, the A321 and the AT76.
  for (const [index, stand] of stands.entries()) {
    if (parked.children.length >= count) break;
    for (const [type, iata] of FLEETS[index % FLEETS.length]!) {
      const footprint = placer.place(type, stand, occupied);
      if (!footprint) continue;
      // Later calls of `place` get this list, so each accepted footprint must be in it before the
      // next stand is tried.
      occupied.push(footprint);
      const aircraft = await buildAirliner(type, iata);
      aircraft.position.set(footprint.center[0], aircraft.userData.groundHeight, footprint.center[1]);
      aircraft.rotation.y = footprint.yaw;
      updateAircraftLights(aircraft, { night });
      parked.add(aircraft);
      break;
    }
  }
  // Has to follow the loop: the lamps become children of `parked` too, and the loop compares the
  // number of children with `count`.
  if (night && data.meta.icao !== 'RCTP') addFloodlights(parked);
  return parked;
}

const FLOODLIGHT = { color: 0xffe9c6, candela: 2200, reachM: 220, heightM: 28, asideM: 30, max: 11 };

/**
 * Adds soft light on the parked aircraft, because the lamps of most airports are too dim for a photograph. Only
 * Taoyuan's lamps are bright enough without it.
 */
function addFloodlights(parked: Group): void {
  // A copy, because the loop below adds lamps to `parked` while it goes through the aircraft.
  const aircraft = [...parked.children];
  // Keeps the number of lamps at or below `max`. Eleven aircraft get one lamp each; twelve give
  // ceil(12 / 11) = 2, so every second one is lit, with six lamps in all. Without aircraft, no
  // lamp is added.
  const aircraftPerLamp = Math.ceil(aircraft.length / FLOODLIGHT.max);
  for (const { position, rotation } of aircraft.filter((_, i) => i % aircraftPerLamp === 0)) {
    const { color, candela, reachM, heightM, asideM } = FLOODLIGHT;
    const lamp = new SpotLight(color, candela, reachM, 1.1, 0.95, 1.8);
    // The offset follows the aircraft's own x axis, on which the nose lies. At a yaw of 0 the lamp
    // hangs 30 m towards +x from the aircraft's position, 28 m up.
    lamp.position.set(position.x + Math.cos(rotation.y) * asideM, heightM, position.z - Math.sin(rotation.y) * asideM);
    lamp.target.position.set(position.x, 0, position.z);
    // The target has to be in the scene as well, or three.js does not update its world matrix and
    // the lamp points at the origin.
    parked.add(lamp, lamp.target);
  }
}

async function buildAirliner(type: string, iata: string) {
  const brand = airlineBrands.find((entry) => entry.iata === iata);
  // An airline that is not in the table gets this grey-blue fin and no drawing.
  const finColour = new Color(brand?.tail_colour ?? '#5c7897').getHex();
  const model = buildAircraftModel(type, finColour);
  // Awaited so that the drawing is on the fin before the aircraft is handed out.
  if (brand?.tail) await paintFin(model, brand.tail);
  return model;
}

export type ExtraAircraft = {
  type: string;
  iata: string;
  /** Centre of the fuselage. Without `y`, the aircraft stands on the ground. */
  at: readonly [x: number, z: number];
  y?: number;
  /** Direction of the nose: 0 is +x, 90 is +z. */
  headingDeg: number;
  /**
   * In degrees; positive values raise the nose.
   */
  pitchDeg?: number;
  /** How far the landing gear is extended, from 0 to 1. Defaults to 1. */
  gear?: number;
};

export async function placeAircraft(aircraftPlan: ExtraAircraft, night: boolean) {
  const { type, iata, at, y, headingDeg, pitchDeg = 0, gear = 1 } = aircraftPlan;
  const aircraft = await buildAirliner(type, iata);
  // Any given `y` counts as flying, even 0. It changes the lights, but not the landing gear, which
  // stays extended unless `gear` says otherwise.
  const isFlying = y !== undefined;
  updateAircraftLights(aircraft, { night, ground: !isFlying, height: 150, speed: isFlying ? 280 : 0 });
  poseLandingGear(aircraft, gear);
  aircraft.position.set(at[0], y ?? aircraft.userData.groundHeight, at[1]);
  // A positive turn about y goes from +x towards -z, hence the minus sign: heading 90 becomes -90°
  // and points the nose to +z. The order "YZX" applies the pitch about the aircraft's own z axis
  // before the turn, so the nose rises by the same angle at each heading.
  aircraft.rotation.set(0, MathUtils.degToRad(-headingDeg), MathUtils.degToRad(pitchDeg), 'YZX');
  return aircraft;
}
