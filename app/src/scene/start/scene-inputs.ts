import type { KaohsiungCityRecords } from '../../airports/kaohsiung/city/files';
import type { LandmarkSite } from '../../airports/songshan/scene-data';
import type { TaichungSurroundingsData } from '../../airports/taichung/surroundings/data';
import type { TaoyuanSurroundingsData } from '../../airports/taoyuan/surroundings/surroundings';
import { ATC_STREAMS } from '../../audio/tower/streams';
import type { AirportCode, SceneCapabilities } from '../../core/capabilities';
import { currentRuntime } from '../../runtime/runtime-object';
import { type BusNetwork, readBusNetwork } from '../../transit/buses/network';
import { type BusStopFeature, busStopFeatures } from '../../transit/buses/stops';
import type { TransportGuideData } from '../../transit/buses/taichung-guide';
import type { MetroNetworkData } from '../../transit/kit/network-data';
import type { NationalRailData } from '../../transit/national-rail/rail-data';
import type { TaipeiRegionalRail } from '../../transit/taipei-metro/rail-data';
import { applyBuildingReview, type BuildingReview, setBuildingReview } from '../blocks/buildings/review';
import { type SceneLoadStatus, withTimeout } from '../contracts/load-status';
import {
  type AirportSceneData,
  loadAirportSceneData,
  type SceneDataLoader,
  type SceneFeature,
} from '../contracts/scene-data';

const OPTIONAL_MS = 12_000;
const REQUIRED_MS = 15_000;
const BUS_MS = 3_000;
const TOWER_SOUND_MS = 5_000;

export type KaohsiungCityFiles = KaohsiungCityRecords & {
  timetable: unknown;
  groundCycle: unknown;
};

/** Everything that was loaded for one airport's scene. What another airport needs is absent. */
export type SceneInputs = {
  airport: AirportCode;
  capabilities: SceneCapabilities;
  data: AirportSceneData;
  metroData: MetroNetworkData;
  busNetwork: BusNetwork;
  busStops: BusStopFeature[];
  buildingReview: BuildingReview | undefined;
  towerSound: Awaited<ReturnType<typeof loadTowerSound>>;
  songshan?: { landmarkSites: LandmarkSite[] | undefined; rail: TaipeiRegionalRail | undefined };
  kaohsiung?: Awaited<ReturnType<typeof loadKaohsiungModules>> & { files: KaohsiungCityFiles | undefined };
  taichung?: Awaited<ReturnType<typeof loadTaichungModules>> & {
    guide: TransportGuideData | undefined;
    surroundings: TaichungSurroundingsData | undefined;
  };
  /** Under way while the airport is built; they never reject. */
  arriving: {
    nationalRail: Promise<NationalRailInputs | undefined>;
    contextView: Promise<Pick<AirportSceneData, 'context'> | undefined>;
    taoyuanSurroundings: Promise<TaoyuanSurroundingsInputs | undefined>;
  };
};
/** What arrives late is built in and then let go, as it is large. */
export type LastingInputs = Omit<SceneInputs, 'arriving'>;
export type NationalRailInputs = Awaited<ReturnType<typeof loadNationalRail>>;
export type TaoyuanSurroundingsInputs = Awaited<ReturnType<typeof loadTaoyuanSurroundings>>;

export type SceneInputOptions = {
  capabilities: SceneCapabilities;
  load: SceneDataLoader;
  status: Pick<SceneLoadStatus, 'missingSurroundings'>;
};

/** Asks for everything at once, then waits for what the scene cannot do without. */
export async function loadSceneInputs({ capabilities, load, status }: SceneInputOptions): Promise<SceneInputs> {
  const { airport } = capabilities;
  const isSongshan = capabilities.scene_builder === 'songshan';
  const isKaohsiung = airport === 'RCKH';
  const isTaichung = airport === 'RCMQ';
  const optional = <Value>(request: Promise<Value>) =>
    withTimeout(request, { timeout: OPTIONAL_MS }).catch((cause) => {
      console.warn('Part of the surroundings is missing', cause);
      status.missingSurroundings();
      return undefined;
    });
  const optionalFile = <Content>(url: string) => optional(load(url) as Promise<Content>);

  const arriving: SceneInputs['arriving'] = {
    nationalRail: optional(loadNationalRail(airport, load)),
    contextView: absentUnless(airport === 'RCTP', () => optionalFile('/api/airport?airport=RCTP&view=context')),
    taoyuanSurroundings: absentUnless(airport === 'RCTP', () => optional(loadTaoyuanSurroundings(load))),
  };
  const required = Promise.all([
    loadAirportSceneData(capabilities, load),
    loadTowerSound(airport),
    optionalFile<BuildingReview>(`/static/data/context-facade-tags-${airport === 'RCTP' ? 'taoyuan' : airport}.json`),
    loadBusNetwork(airport, load),
    absentUnless(isSongshan, () =>
      Promise.all([
        optionalFile<{ sites: LandmarkSite[] }>('/static/data/taipei-landmark-sites.json'),
        optionalFile<TaipeiRegionalRail>('/static/data/taipei-rail.json'),
      ]),
    ),
    absentUnless(isKaohsiung, () =>
      Promise.all([loadKaohsiungModules(), optional(loadKaohsiungCity(load, optionalFile))]),
    ),
    absentUnless(isTaichung, () =>
      Promise.all([
        loadTaichungModules(),
        optionalFile<TransportGuideData>('/static/airports/RCMQ/transport-guide.json'),
        optionalFile<TaichungSurroundingsData>('/static/airports/RCMQ/surroundings.json.gz'),
      ]),
    ),
  ]);
  const [{ data, metroData }, towerSound, buildingReview, busNetwork, songshan, kaohsiung, taichung] =
    await withTimeout(required, {
      timeout: REQUIRED_MS,
      message: '必要的機場資料載入逾時，請檢查連線後重試。',
    });

  setBuildingReview(buildingReview);
  applyBuildingReview(data.features, buildingReview);
  applyBuildingReview(data.context, buildingReview);
  if (airport === 'RCTP') data.context = []; // they arrive with the context view

  const inputs: SceneInputs = {
    airport,
    capabilities,
    data,
    metroData: (metroData ?? { stations: [], sources: [] }) as MetroNetworkData,
    busNetwork,
    busStops: busStopFeatures(busNetwork, data.meta),
    buildingReview,
    towerSound,
    arriving,
  };
  if (songshan) {
    const [landmarks, rail] = songshan;
    inputs.songshan = { landmarkSites: landmarks?.sites, rail };
    if (rail) joinTaipeiRail(inputs, rail);
  }
  if (kaohsiung) {
    const [modules, files] = kaohsiung;
    inputs.kaohsiung = { ...modules, files };
    if (files) {
      inputs.metroData = modules.expandKaohsiungMetroData(inputs.metroData, files.city);
      inputs.metroData['timetable'] = files.timetable;
    }
  }
  if (taichung) {
    const [modules, guide, surroundings] = taichung;
    inputs.taichung = { ...modules, guide, surroundings };
    if (guide) {
      const stops = new Set(inputs.busStops.map(({ id }) => id));
      data.features.push(...modules.taichungPlaces(data, guide).filter(({ id }) => !stops.has(id)));
    }
  }
  return inputs;
}

/** Every feature by its id. A bus stop takes the place of a mapped feature with the same id. */
export function indexSceneFeatures({ data, busStops, capabilities }: SceneInputs): Map<string, SceneFeature> {
  const index = new Map([...data.features, ...busStops].map((feature) => [feature.id, feature]));
  const tower = data.city_landmarks?.find(({ kind }) => kind === 'bamboo_tower');
  if (capabilities.scene_builder === 'songshan' && tower) {
    index.set('TAIPEI101', {
      ...tower,
      id: 'TAIPEI101',
      kind: 'city_landmark',
      city_landmark: true,
      label_visible: false,
      accuracy: '建築外觀為模型重建。',
    });
  }
  return index;
}

const absentUnless = <Value>(wanted: boolean, start: () => Promise<Value>): Promise<Value | undefined> =>
  wanted ? start() : Promise.resolve(undefined);

async function loadNationalRail(airport: AirportCode, load: SceneDataLoader) {
  const [{ buildNationalRailSteps }, data, board, labels] = await Promise.all([
    import('../../transit/national-rail/layer'),
    load(`/static/data/national-rail-${airport}.json?v=20261128-map281`) as Promise<NationalRailData>,
    import('../../transit/national-rail/board'),
    import('../../transit/national-rail/train-labels'),
  ]);
  return { buildNationalRailSteps, data, ...board, ...labels };
}

async function loadTaoyuanSurroundings(load: SceneDataLoader) {
  const [{ attachTaoyuanSurroundingsAsync }, { taoyuanTerrainPair }, data] = await Promise.all([
    import('../../airports/taoyuan/surroundings/surroundings'),
    import('../../airports/taoyuan/surroundings/terrain'),
    load('/static/data/taoyuan-surroundings.json') as Promise<TaoyuanSurroundingsData>,
  ]);
  return { attachTaoyuanSurroundingsAsync, taoyuanTerrainPair, data };
}

async function loadKaohsiungModules() {
  const [together, surroundings, lighting, city, { expandKaohsiungMetroData }, stands] = await Promise.all([
    import('../../airports/kaohsiung/draw-together'),
    import('../../airports/kaohsiung/surroundings/surroundings'),
    import('../../airports/kaohsiung/airport-lighting'),
    import('../../airports/kaohsiung/city/city'),
    import('../../transit/kaohsiung-metro/rail-data'),
    import('../../ground/kaohsiung/layout/stand-layout'),
  ]);
  return { ...together, ...surroundings, ...lighting, ...city, ...stands, expandKaohsiungMetroData };
}

/** City, elevation and horizon belong together: without one of them there is none of the city. */
async function loadKaohsiungCity(
  load: SceneDataLoader,
  optionalFile: <Content>(url: string) => Promise<Content | undefined>,
): Promise<KaohsiungCityFiles> {
  const [{ readKaohsiungCityFiles }, city, elevation, horizon, timetable, groundCycle] = await Promise.all([
    import('../../airports/kaohsiung/city/files'),
    load('/static/data/kaohsiung-city.json'),
    load('/static/data/kaohsiung-city-elevation.json'),
    load('/static/data/kaohsiung-horizon.json'),
    optionalFile('/static/data/kaohsiung-timetable.json'),
    load('/static/data/kaohsiung-ground-cycle.json').catch((cause) => {
      console.warn('No ground service cycle', cause);
      return undefined;
    }),
  ]);
  return { ...readKaohsiungCityFiles(city, elevation, horizon), timetable, groundCycle };
}

async function loadTaichungModules() {
  const [{ buildTaichungSteps }, { taichungPlaces }, { bindTransportGuide }] = await Promise.all([
    import('../../airports/taichung/build-taichung'),
    import('../../airports/taichung/places'),
    import('../../transit/buses/taichung-guide'),
  ]);
  return { buildTaichungSteps, taichungPlaces, bindTransportGuide };
}

/** Stops and coaches are welcome, but nobody waits long for them and nobody misses them. */
async function loadBusNetwork(airport: AirportCode, load: SceneDataLoader): Promise<BusNetwork> {
  try {
    return readBusNetwork(await load(`/api/bus?airport=${encodeURIComponent(airport)}`, { timeout: BUS_MS }));
  } catch (cause) {
    console.warn('No bus stops', cause);
    return { stops: [], sources: [] };
  }
}

async function loadTowerSound(airport: AirportCode) {
  if (!ATC_STREAMS[airport] || currentRuntime()?.liveMediaEnabled === false) return undefined;
  try {
    return await withTimeout(import('../../audio/tower/preparation'), { timeout: TOWER_SOUND_MS });
  } catch (cause) {
    console.warn('No live sound from the tower', cause);
    return undefined;
  }
}

function joinTaipeiRail({ data, metroData }: SceneInputs, rail: TaipeiRegionalRail): void {
  const known = new Set(metroData.stations.map(({ id }) => id));
  metroData['regional'] = rail;
  metroData.stations.push(...rail.stations.filter(({ id }) => !known.has(id)));
  const built = new Set(rail.buildings.map(({ id }) => String(id)));
  data.context = data.context.filter(({ id }) => !built.has(String(id)));
}
