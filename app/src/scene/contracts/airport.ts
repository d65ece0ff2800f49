import type { MetroNetworkData } from '../../transit/kit/network-data';
import type { SlicedBuild } from '../blocks/geometry/sliced-build';
import type { AirportSceneData, SceneDataLoader, SceneFeature } from './scene-data';
import type { SceneModel } from './scene-model';

/** Data from which every airport's scene is built. Each airport can add its own. */
export type SharedInputs = {
  data: AirportSceneData;
  metroData: MetroNetworkData;
  busStops: readonly SceneFeature[];
};

export type AirportFiles = {
  load: SceneDataLoader;
  /** Resolves to undefined if the request fails or takes too long. The page then says that surroundings are missing. */
  loadOptional<Value>(request: Promise<Value>): Promise<Value | undefined>;
};

/**
 * What differs between airports. Each has an object of this type in `airports/<name>/airport.ts`. `Own` is the type of
 * the data that only this airport loads.
 */
export type Airport<Own = object> = {
  /** Requests the airport's own data, all files at once. */
  loadInputs(files: AirportFiles): Promise<Own>;
  /** Lets the airport's own data change the shared data before anything is built. */
  mergeInputs?(inputs: SharedInputs & Own): void;
  /** Imports the airport's builder, which other pages do not load, and returns the build, which runs in time slices. */
  loadModelBuild(inputs: SharedInputs & Own): Promise<SlicedBuild<SceneModel>>;
  /** Adds the airport's surroundings. Runs while the loading screen is still shown. */
  addSurroundingsInSlices?(model: SceneModel, inputs: SharedInputs & Own): SlicedBuild<void>;
  /** Adds lamps that do not stand along a road. */
  addLamps?(model: SceneModel, inputs: SharedInputs & Own): void | Promise<void>;
  /**
   * Whether the surroundings include a whole city. The page then builds them last, together with the motorways, and
   * hides distant parts of the city while the camera is low.
   */
  hasLargeSurroundings?: true;
  /**
   * Whether saved views limit how close the camera can come. A view without a limit of its own restores the default.
   */
  viewsSetMinDistance?: true;
  /** Scene points beyond the airport that the first view should show as well. */
  framingPoints?(inputs: SharedInputs & Own): readonly [number, number, number][];
  labels: LabelRules;
  modelTexts?: ModelTexts<SharedInputs & Own>;
  /** For an airport whose city is close: fog must neither hide the city nor reveal the edge of the model. */
  fog?: FogRange;
};

/** Limits in metres for the distances at which fog begins (`near`) and becomes opaque (`far`). */
export type FogRange = Record<'near' | 'far', readonly [min: number, max: number]>;

/** The paragraphs of the sources dialog that say how much of the scene was modelled, and how accurately. */
export type ModelParagraphs = { statistics: HTMLElement; introduction: HTMLElement; note: HTMLElement };

/** Texts about one airport's model that differ from the usual ones. */
export type ModelTexts<Inputs> = {
  /** Replaces the usual text of the statistics, which counts the mapped objects. */
  statistics?(inputs: Inputs): string;
  /** Noun that follows the number of boarding bridges in the usual statistics. */
  bridgeNoun?: string;
  /** Text after the usual statistics. Defaults to the note in the airport's data. */
  note?: string;
  introduction?(inputs: Inputs): string;
  /** Called once the surroundings are built. Corrects the numbers in the paragraphs and adds notes. */
  describeSurroundings?(texts: ModelParagraphs, scene: Inputs & { model: SceneModel }): void;
};

export type LabelRules = {
  /** Ids of the buildings that get a label. On a crowded screen, the first ones keep theirs. */
  labelledBuildings(features: readonly SceneFeature[]): readonly string[];
  /** Returns what differs from the usual label, which shows a short code and the building's name. */
  customLabel?(feature: SceneFeature): Partial<FeatureLabel> | undefined;
  /**
   * Maximum distance from the camera at which facilities have labels, metres. Set at airports where many facilities
   * have the same name, so that equal labels do not fill the map.
   */
  maxFacilityDistanceM?: number;
  /**
   * For an airport whose labels stand close together. Their spacing is then measured between their centres instead of
   * their left edges, and labels of terminals and of stops in the transport guide move up or down to find a free place.
   */
  hasCrowdedLabels?: true;
  /** CSS classes for the labels of railway stations, so that they look like those of the airport's metro stations. */
  railStationClass: string;
};

export type FeatureLabel = { markup: string; type: string; heightM: number };
