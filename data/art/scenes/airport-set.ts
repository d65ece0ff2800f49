import { Group, MathUtils, type Object3D, SpotLight } from 'three';
import { updateAircraftLights } from '../../../app/src/aircraft/aircraft-lights';
import { buildAircraftModel } from '../../../app/src/aircraft/aircraft-model';
import { poseLandingGear } from '../../../app/src/aircraft/gear/motion';
import type { Footprint } from '../../../app/src/aircraft/placement/footprints';
import { createStandPlacer } from '../../../app/src/aircraft/placement/stand-placement';
import { addKaohsiungAirportLighting } from '../../../app/src/airports/kaohsiung/airport-lighting';
import { buildKaohsiung } from '../../../app/src/airports/kaohsiung/build-kaohsiung';
import { attachKaohsiungCity } from '../../../app/src/airports/kaohsiung/city/city';
import { readKaohsiungCityFiles } from '../../../app/src/airports/kaohsiung/city/files';
import { attachKaohsiungSurroundings } from '../../../app/src/airports/kaohsiung/surroundings/surroundings';
import { buildSongshan } from '../../../app/src/airports/songshan/build-songshan';
import type { LandmarkSite } from '../../../app/src/airports/songshan/scene-data';
import { buildTaichung } from '../../../app/src/airports/taichung/build-taichung';
import type { TaichungSurroundingsData } from '../../../app/src/airports/taichung/surroundings/data';
import { buildTaoyuan } from '../../../app/src/airports/taoyuan/build-taoyuan';
import { attachTaoyuanSurroundingsAsync } from '../../../app/src/airports/taoyuan/surroundings/surroundings';
import { taoyuanTerrainPair } from '../../../app/src/airports/taoyuan/surroundings/terrain';
import type { AirportCode } from '../../../app/src/core/capabilities';
import { airlineBrands } from '../../../app/src/flights/brand-table';
import { buildContextBuildingsAsync } from '../../../app/src/scene/blocks/buildings/context-buildings';
import { type BuildingReview, setBuildingReview } from '../../../app/src/scene/blocks/buildings/review';
import { addMotorwayLighting } from '../../../app/src/scene/blocks/lights/motorway-lighting';
import type { AirportSceneData, SceneFeature } from '../../../app/src/scene/contracts/scene-data';
import type { SceneModel } from '../../../app/src/scene/contracts/scene-model';
import { applyFacilityFacades } from '../../../app/src/scene/render/facility-facades';
import { paintFin } from './fin-paint';

export type AirportSet = { root: Object3D; night(on: boolean): void };

/** An airport as its page shows it, with aircraft at the stands around a place. */
export async function buildAirportSet(icao: AirportCode): Promise<AirportSet & { data: AirportSceneData }> {
  const data = (await read(`/build/packages/${icao}/airport.json`)) as AirportSceneData;
  // Houses have colours and windows once their tags are known; Taoyuan's are asked for them in `addHouses`.
  const review = icao === 'RCTP' ? undefined : await read(`/build/static/data/context-facade-tags-${icao}.json`);
  setBuildingReview(review as BuildingReview | undefined);
  const model = await BUILDERS[icao](data);
  applyFacilityFacades(model, data);
  if (icao === 'RCTP') {
    await addHouses(model, data);
    await addTaoyuanSurroundings(model, data);
  } else {
    if (icao === 'RCKH') await addKaohsiungCity(model, data);
    addMotorwayLighting(model, data, { centers: [[0, 0]] });
  }
  model.scenario(data.capabilities.default_scenario);
  return {
    root: model.root,
    data,
    night: model.night,
  };
}

const read = async (path: string): Promise<unknown> => (await fetch(path)).json();

async function buildTaipei(data: AirportSceneData): Promise<SceneModel> {
  const { sites } = (await read('/build/static/data/taipei-landmark-sites.json')) as { sites: LandmarkSite[] };
  return buildSongshan(data, { landmarkSites: sites });
}

const BUILDERS: Record<AirportCode, (data: AirportSceneData) => SceneModel | Promise<SceneModel>> = {
  RCTP: (data) => buildTaoyuan({ ...data, context: [] }), // its houses follow, with windows
  RCSS: buildTaipei,
  RCKH: (data) => buildKaohsiung(data, {}),
  async RCMQ(data) {
    const surroundings = (await read('/build/static/airports/RCMQ/surroundings.json.gz')) as TaichungSurroundingsData;
    return buildTaichung(data, { surroundings });
  },
};

/** The houses of the map, except where the airport's own buildings stand. */
async function addHouses(model: SceneModel, { context, features, parking, meta }: AirportSceneData): Promise<void> {
  const built = features.filter(({ kind }) => !['runway', 'gate', 'stand'].includes(kind));
  const outlines = built.flatMap(({ parts, points }) => (parts ? parts.map((part) => part.points) : [points]));
  const houses = await buildContextBuildingsAsync(
    model.groups.buildings,
    context,
    {
      facadePilot: { bounds: [-20_000, 20_000, -20_000, 20_000] },
      sparseLighting: true,
      unlitAreas: meta.airport_boundary ? [meta.airport_boundary.points] : [],
      exclude: [...outlines.filter((points) => points !== undefined), ...parking.map(({ points }) => points)],
    },
    { yieldControl: () => new Promise((done) => setTimeout(done)) },
  );
  model.lights.add(houses.lighting);
}

async function addTaoyuanSurroundings(model: SceneModel, data: AirportSceneData): Promise<void> {
  const around = (await read('/build/static/data/taoyuan-surroundings.json')) as Parameters<
    typeof attachTaoyuanSurroundingsAsync
  >[2] &
    Parameters<typeof taoyuanTerrainPair>[0];
  await attachTaoyuanSurroundingsAsync(model, data, around, {
    terrainPair: taoyuanTerrainPair(around),
    yieldControl: () => new Promise((done) => setTimeout(done)),
    onProgress() {},
    facadePilot: { bounds: around.meta.bounds },
  });
}

async function addKaohsiungCity(model: SceneModel, data: AirportSceneData): Promise<void> {
  const { city, elevation, horizon } = readKaohsiungCityFiles(
    await read('/build/static/data/kaohsiung-city.json'),
    await read('/build/static/data/kaohsiung-city-elevation.json'),
    await read('/build/static/data/kaohsiung-horizon.json'),
  );
  attachKaohsiungSurroundings(model, data);
  attachKaohsiungCity(model, data, city, elevation, horizon);
  addKaohsiungAirportLighting(model, data);
}

type Airliner = readonly [type: string, iata: string];
// What is often seen in Taiwan, the widest first: each stand gets the first of its turn that fits.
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

export type Parking = { near: readonly [x: number, z: number]; count: number };

/** Aircraft at the stands nearest to a place. */
export async function parkAircraft(data: AirportSceneData, { near, count }: Parking, night: boolean): Promise<Group> {
  const placer = createStandPlacer(data);
  const distance = ({ stand, center }: SceneFeature) => {
    const [x, z] = stand ?? center;
    return Math.hypot(x - near[0], z - near[1]);
  };
  // A gate that names the stands it serves is no place of its own.
  const stands = data.features.filter(
    ({ kind, candidate_stands }) => kind === 'stand' || (kind === 'gate' && !candidate_stands),
  );
  stands.sort((a, b) => distance(a) - distance(b));
  const parked = new Group();
  const occupied: Footprint[] = [];
  for (const [index, stand] of stands.entries()) {
    if (parked.children.length >= count) break;
    for (const [type, iata] of FLEETS[index % FLEETS.length]!) {
      const fit = placer.place(type, stand, occupied);
      if (!fit) continue;
      occupied.push(fit);
      const aircraft = await buildAirliner(type, iata);
      aircraft.position.set(fit.center[0], aircraft.userData.groundHeight, fit.center[1]);
      aircraft.rotation.y = fit.yaw;
      updateAircraftLights(aircraft, { night });
      parked.add(aircraft);
      break;
    }
  }
  if (night && data.meta.icao !== 'RCTP') addFloodlights(parked);
  return parked;
}

const FLOODLIGHT = { color: 0xffe9c6, candela: 2200, reachM: 220, heightM: 28, asideM: 30, max: 11 };

/** A soft fill beside the light of the airport itself; Taoyuan needs none. */
function addFloodlights(parked: Group): void {
  const aircraft = [...parked.children];
  const every = Math.ceil(aircraft.length / FLOODLIGHT.max);
  for (const { position, rotation } of aircraft.filter((_, i) => i % every === 0)) {
    const { color, candela, reachM, heightM, asideM } = FLOODLIGHT;
    const lamp = new SpotLight(color, candela, reachM, 1.1, 0.95, 1.8);
    lamp.position.set(position.x + Math.cos(rotation.y) * asideM, heightM, position.z - Math.sin(rotation.y) * asideM);
    lamp.target.position.set(position.x, 0, position.z);
    parked.add(lamp, lamp.target);
  }
}

async function buildAirliner(type: string, iata: string) {
  const brand = airlineBrands.find((entry) => entry.iata === iata);
  const model = buildAircraftModel(type, Number(`0x${(brand?.tail_colour ?? '#5c7897').slice(1)}`));
  if (brand?.tail) await paintFin(model, brand.tail);
  return model;
}

export type Guest = {
  type: string;
  iata: string;
  /** Of the fuselage's middle; on the ground without a height. */
  at: readonly [x: number, z: number];
  y?: number;
  /** Where the nose points: 0 is +x, 90 is +z. */
  headingDeg: number;
  pitchDeg?: number;
  /** 1 is down, as it is by default. */
  gear?: number;
};

export async function placeAircraft(guest: Guest, night: boolean) {
  const { type, iata, at, y, headingDeg, pitchDeg = 0, gear = 1 } = guest;
  const aircraft = await buildAirliner(type, iata);
  const flies = y !== undefined;
  updateAircraftLights(aircraft, { night, ground: !flies, height: 150, speed: flies ? 280 : 0 });
  poseLandingGear(aircraft, gear);
  aircraft.position.set(at[0], y ?? aircraft.userData.groundHeight, at[1]);
  aircraft.rotation.set(0, MathUtils.degToRad(-headingDeg), MathUtils.degToRad(pitchDeg), 'YZX');
  return aircraft;
}
