import type { MetroNetworkData } from '../../transit/kit/network-data';
import type { SlicedBuild } from '../blocks/geometry/sliced-build';
import type { AirportSceneData, SceneDataLoader, SceneFeature } from './scene-data';
import type { SceneModel } from './scene-model';

/** What every airport's scene is made from. An airport may add to it. */
export type SharedInputs = {
  data: AirportSceneData;
  metroData: MetroNetworkData;
  busStops: readonly SceneFeature[];
};

export type AirportFiles = {
  load: SceneDataLoader;
  /** Nothing when it fails or takes too long; the page then says that surroundings are missing. */
  optional<Value>(request: Promise<Value>): Promise<Value | undefined>;
};

/** What is special about one airport, filled in by `airports/<name>/airport.ts`. `Own` is what only it loads. */
export type Airport<Own = object> = {
  /** Asks for all of its own at once. */
  load(files: AirportFiles): Promise<Own>;
  /** Lets its own data change the shared data, before anything is built. */
  join?(inputs: SharedInputs & Own): void;
  /** The builder's code comes only when it is needed. */
  openBuild(inputs: SharedInputs & Own): Promise<SlicedBuild<SceneModel>>;
  /** What is built round the airport while nothing is shown yet. */
  attachInSlices?(model: SceneModel, inputs: SharedInputs & Own): SlicedBuild<void>;
  /** Lamps that belong to no road. */
  addLamps?(model: SceneModel, inputs: SharedInputs & Own): void | Promise<void>;
  /** Its city is large: the page builds it last, with its motorways, and hides more of it from afar. */
  hasLateSurroundings?: true;
  /** A saved view says how near one may come; after one that doesn't, the usual distance holds. */
  viewsLimitNearness?: true;
  /** Points beyond the airport that the first view should show, too. */
  framingPoints?(inputs: SharedInputs & Own): readonly [number, number, number][];
  labels: LabelRules;
  words?: ModelWords<SharedInputs & Own>;
  /** Metres between which fog may begin and end, where a close city must neither vanish nor end in a visible edge. */
  fog?: FogRange;
};

export type FogRange = Record<'near' | 'far', readonly [least: number, most: number]>;

/** The paragraphs of the sources dialog that tell how much of the scene was modelled, and how well. */
export type ModelTexts = { statistics: HTMLElement; introduction: HTMLElement; note: HTMLElement };

/** What they say of this airport alone. */
export type ModelWords<Inputs> = {
  /** The figures that its data alone tell, where they are other ones than usual. */
  figures?(inputs: Inputs): string;
  /** What its data have of boarding bridges, after their number. */
  bridges?: string;
  /** Follows the figures in place of the data's own note. */
  note?: string;
  introduction?(inputs: Inputs): string;
  /** Corrects and extends the texts once what is built round the airport stands. */
  tellSurroundings?(texts: ModelTexts, scene: Inputs & { model: SceneModel }): void;
};

export type LabelRules = {
  /** Ids of the buildings that have a label. The first ones keep their room on a full screen. */
  buildings(features: readonly SceneFeature[]): readonly string[];
  /** Where it differs from a code with the building's name. */
  labelOf?(feature: SceneFeature): Partial<FeatureLabel> | undefined;
  /** Where many facilities share one name, it tells something only beside them. */
  facilitiesWithinM?: number;
  /** Labels take their room round their anchor, and those of terminals and guided stops look for some close by. */
  areCentred?: true;
  /** The page's metro has its own station labels; a railway station joins them in their look. */
  railStationClass: string;
};

export type FeatureLabel = { markup: string; type: string; heightM: number };
