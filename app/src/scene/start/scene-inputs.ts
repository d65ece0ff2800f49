import { AIRPORT_FACTS } from '../../airports/facts';
import type { KaohsiungInputs } from '../../airports/kaohsiung/airport';
import type { SongshanInputs } from '../../airports/songshan/airport';
import type { TaichungInputs } from '../../airports/taichung/airport';
import type { TaoyuanInputs } from '../../airports/taoyuan/airport';
import { ATC_STREAMS } from '../../audio/tower/streams';
import type { AirportCode, SceneBuilderName, SceneCapabilities } from '../../core/capabilities';
import { currentRuntime } from '../../runtime/runtime-object';
import { type BusNetwork, readBusNetwork } from '../../transit/buses/network';
import { type BusStopFeature, busStopFeatures } from '../../transit/buses/stops';
import type { MetroNetworkData } from '../../transit/kit/network-data';
import type { NationalRailData } from '../../transit/national-rail/rail-data';
import { applyBuildingReview, type BuildingReview, setBuildingReview } from '../blocks/buildings/review';
import type { Airport, SharedInputs } from '../contracts/airport';
import { type SceneLoadStatus, withTimeout } from '../contracts/load-status';
import { requireProvider } from '../contracts/providers';
import { loadAirportSceneData, type SceneDataLoader, type SceneFeature } from '../contracts/scene-data';

const OPTIONAL_TIMEOUT_MS = 12_000;
const REQUIRED_TIMEOUT_MS = 15_000;
const BUS_TIMEOUT_MS = 3_000;
const TOWER_SOUND_TIMEOUT_MS = 5_000;

/** Modules of the airports. They are imported on demand, so that a page loads only its own airport. */
const AIRPORTS: Record<SceneBuilderName, () => Promise<{ airport: Airport<AirportInputs> }>> = {
  taoyuan: () => import('../../airports/taoyuan/airport'),
  songshan: () => import('../../airports/songshan/airport'),
  kaohsiung: () => import('../../airports/kaohsiung/airport'),
  taichung: () => import('../../airports/taichung/airport'),
};
type AirportInputs = Partial<TaoyuanInputs & SongshanInputs & KaohsiungInputs & TaichungInputs>;

/** Everything that was loaded for an airport's scene. Members that only other airports need are missing. */
export type SceneInputs = SharedInputs &
  Omit<AirportInputs, 'pendingDownloads'> & {
    airport: AirportCode;
    capabilities: SceneCapabilities;
    airportDefinition: Airport<AirportInputs>;
    busNetwork: BusNetwork;
    busStops: BusStopFeature[];
    buildingReview: BuildingReview | undefined;
    towerSound: Awaited<ReturnType<typeof loadTowerSound>>;
    /** Requests that are still running while the airport is built. They never reject. */
    pendingDownloads: TaoyuanInputs['pendingDownloads'] & { nationalRail: Promise<NationalRailInputs | undefined> };
  };
/**
 * The inputs that stay in memory. `pendingDownloads` is released after its data have been added to the scene, because
 * they are large.
 */
export type RetainedInputs = Omit<SceneInputs, 'pendingDownloads'>;
export type NationalRailInputs = Awaited<ReturnType<typeof loadNationalRail>>;
export type TaoyuanSurroundingsInputs = NonNullable<Awaited<TaoyuanInputs['pendingDownloads']['taoyuanSurroundings']>>;

export type SceneInputOptions = {
  capabilities: SceneCapabilities;
  load: SceneDataLoader;
  status: Pick<SceneLoadStatus, 'missingSurroundings'>;
};

/**
 * Requests all data of the scene at once. Waits for the required data, and no longer than `OPTIONAL_TIMEOUT_MS` for
 * optional data. The requests in `pendingDownloads` are still running when this resolves.
 */
export async function loadSceneInputs({ capabilities, load, status }: SceneInputOptions): Promise<SceneInputs> {
  const { airport } = capabilities;
  const openAirport = requireProvider(capabilities.scene_builder, AIRPORTS, '機場建模器');
  const startedAt = performance.now();
  const loadOptional = <Value>(request: Promise<Value>) =>
    withTimeout(request, { timeout: Math.max(0, OPTIONAL_TIMEOUT_MS - (performance.now() - startedAt)) }).catch(
      (cause) => {
        console.warn('Part of the surroundings is missing', cause);
        status.missingSurroundings();
        return undefined;
      },
    );

  const nationalRail = loadOptional(loadNationalRail(airport, load));
  const required = Promise.all([
    loadAirportSceneData(capabilities, load),
    loadTowerSound(airport),
    loadOptional(load(`/static/data/context-facade-tags-${AIRPORT_FACTS[airport].reviewName}.json`)),
    loadBusNetwork(airport, load),
    openAirport().then(async ({ airport: airportDefinition }) => ({
      airportDefinition,
      airportInputs: await airportDefinition.loadInputs({ load, loadOptional }),
    })),
  ]);
  const [{ data, metroData }, towerSound, review, busNetwork, { airportDefinition, airportInputs }] = await withTimeout(
    required,
    {
      timeout: REQUIRED_TIMEOUT_MS,
      message: '必要的機場資料載入逾時，請檢查連線後重試。',
    },
  );
  const buildingReview = review as BuildingReview | undefined;
  setBuildingReview(buildingReview);
  applyBuildingReview(data.features, buildingReview);
  applyBuildingReview(data.context, buildingReview);

  const inputs: SceneInputs = {
    ...airportInputs,
    airport,
    capabilities,
    airportDefinition,
    data,
    metroData: (metroData ?? { stations: [], sources: [] }) as MetroNetworkData,
    busNetwork,
    busStops: busStopFeatures(busNetwork, data.meta),
    buildingReview,
    towerSound,
    pendingDownloads: { ...airportInputs.pendingDownloads, nationalRail },
  };
  airportDefinition.mergeInputs?.(inputs);
  return inputs;
}

/** Returns all features by id. A bus stop replaces a mapped feature with the same id. */
export function indexSceneFeatures({ data, busStops }: SceneInputs): Map<string, SceneFeature> {
  const index = new Map([...data.features, ...busStops].map((feature) => [feature.id, feature]));
  const taipei101 = data.city_landmarks?.find(({ kind }) => kind === 'bamboo_tower');
  if (taipei101) {
    index.set('TAIPEI101', {
      ...taipei101,
      id: 'TAIPEI101',
      kind: 'city_landmark',
      city_landmark: true,
      label_visible: false,
      accuracy: '建築外觀為模型重建。',
    });
  }
  return index;
}

async function loadNationalRail(airport: AirportCode, load: SceneDataLoader) {
  const [{ buildNationalRailInSlices }, data, board, labels] = await Promise.all([
    import('../../transit/national-rail/layer'),
    load(`/static/data/national-rail-${airport}.json?v=20261128-map281`) as Promise<NationalRailData>,
    import('../../transit/national-rail/board'),
    import('../../transit/national-rail/train-labels'),
  ]);
  return { buildNationalRailInSlices, data, ...board, ...labels };
}

/**
 * Loads the bus stops. Returns an empty network after a failure or a timeout, because the scene works without stops and
 * coaches.
 */
async function loadBusNetwork(airport: AirportCode, load: SceneDataLoader): Promise<BusNetwork> {
  try {
    return readBusNetwork(await load(`/api/bus?airport=${encodeURIComponent(airport)}`, { timeout: BUS_TIMEOUT_MS }));
  } catch (cause) {
    console.warn('Could not load the bus stops', cause);
    return { stops: [], sources: [] };
  }
}

async function loadTowerSound(airport: AirportCode) {
  if (!ATC_STREAMS[airport] || currentRuntime()?.liveMediaEnabled === false) return undefined;
  try {
    return await withTimeout(import('../../audio/tower/preparation'), { timeout: TOWER_SOUND_TIMEOUT_MS });
  } catch (cause) {
    console.warn('Could not load the live sound of the tower', cause);
    return undefined;
  }
}
