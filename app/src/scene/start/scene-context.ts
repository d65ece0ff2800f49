import type { Group } from 'three';
import type { VisualLodManager } from '../../aircraft/visual-lod';
import type { AmbienceController } from '../../audio/ambience/player';
import type { ATCLivePlayer } from '../../audio/tower/player';
import type { ATCPreparationSession } from '../../audio/tower/preparation';
import type { ScenarioName } from '../../core/capabilities';
import type { KaohsiungApronContext } from '../../ground/kaohsiung/context/apron-context';
import type { KaohsiungParkingPreview } from '../../ground/kaohsiung/parking-preview';
import type { ObservationPreview } from '../../simulation/observations/layer';
import type { TaichungSimulation } from '../../simulation/timetable/taichung-simulation';
import type { FlightBoard } from '../../traffic/panels/official-board';
import type { ScheduleApronEstimates } from '../../traffic/stands/schedule-apron-estimates';
import type { AircraftViewPresets } from '../../traffic/tour/aircraft-views';
import type { FlightCarousel } from '../../traffic/tour/flight-carousel';
import type { TrafficLayer } from '../../traffic/traffic-layer';
import type { CoachLayer } from '../../transit/buses/coach-layer';
import type { TransportGuide } from '../../transit/buses/taichung-guide';
import type { MetroLayer } from '../../transit/kit/metro-layer';
import type { NationalRailBoard } from '../../transit/national-rail/board';
import type { NationalRailModel } from '../../transit/national-rail/layer';
import type { NationalTrainLabels } from '../../transit/national-rail/train-labels';
import type { ApmLayer } from '../../transit/people-mover/layer';
import type { ContextBuildingGroup } from '../blocks/buildings/context-buildings';
import type { DistantBlockLod } from '../blocks/buildings/distant-blocks';
import type { ApronFloodlights } from '../blocks/lights/apron-floodlights';
import type { CameraChangeDetector } from '../camera/change';
import type { FollowController } from '../camera/follow';
import type { GestureAdapter } from '../camera/gestures';
import type { IntroCamera } from '../camera/intro';
import type { CameraMotion } from '../camera/motion';
import type { OverviewCamera } from '../camera/overview';
import type { CameraTween } from '../camera/tween';
import type { EntitySource, FollowTarget } from '../contracts/entity';
import type { SceneFeature } from '../contracts/scene-data';
import type { SceneModel } from '../contracts/scene-model';
import type { EnvironmentController } from '../environment/environment-controller';
import type { LabelLayout } from '../labels/layout';
import type { MapLabelEntry } from '../labels/map-labels';
import type { DeviceLocationLayer } from '../location/scene-location';
import type { LabelState } from '../panels/layer-settings';
import type { SourcesDialog } from '../panels/sources-dialog';
import type { DistanceCulling } from '../render/distance-culling';
import type { DistantBatches } from '../render/distant-batches';
import type { PeripheralBuildingLod } from '../render/peripheral-buildings';
import type { DrawPools } from '../render/pools/draw-pools';
import type { SceneStage } from '../render/renderer';
import type { EntitySelection } from '../selection/entity-selection';
import type { SearchDialog, SearchItem } from '../selection/search-dialog';
import type { SelectionOperations } from '../selection/selection';
import type { LastingInputs } from './scene-inputs';

/**
 * Everything that moves, lists or follows in an open scene. Members appear one after the other while the scene is put
 * together, and some airports lack some: read them when you need them, not when you are created.
 */
export type SceneLayers = {
  coaches?: CoachLayer;
  traffic?: TrafficLayer;
  /** Taichung's official board. */
  flightBoard?: FlightBoard;
  apronContext?: KaohsiungApronContext;
  apronEstimates?: ScheduleApronEstimates;
  parkingPreview?: KaohsiungParkingPreview;
  observations?: ObservationPreview;
  simulation?: TaichungSimulation;
  boardingBridges?: { update(dt: number): void; dispose?(): void };
  metro?: MetroLayer;
  cullTrainOverlaps?(trains: MetroLayer['trains']): void;
  apm?: ApmLayer;
  nationalRail?: NationalRailModel;
  trainLabels?: NationalTrainLabels;
  transportGuide?: TransportGuide;

  flightCarousel?: FlightCarousel;
  aircraftViews?: AircraftViewPresets;
  deviceLocation?: DeviceLocationLayer;
  ambience?: AmbienceController;
  searchDialog?: SearchDialog;
  sourcesDialog?: SourcesDialog;

  environment?: EnvironmentController;
  floodlights?: ApronFloodlights;
  culling?: DistanceCulling;
  peripheralBuildings?: PeripheralBuildingLod;
  visualLod?: VisualLodManager;
  distantBlocks?: DistantBlockLod;
  distantBatches?: DistantBatches;
  drawPools?: DrawPools;
};

/** What the user has chosen, whether the camera follows it or not. */
export type SceneSelection = FollowTarget | null;

/** What the user does with the scene at the moment. Nothing of it outlives the page. */
export type SceneSession = {
  scenario: ScenarioName;
  selection: SceneSelection;
  cameraTween: CameraTween | null;
  /** Straight down; mirrored by the button "top-view". */
  topView: boolean;
  /** The program changes something at this moment, not the user. */
  runtimeChange: boolean;
  /** The controls' least distance before an aircraft was looked at from nearby. */
  savedMinDistance: number | null;
  /** Whether any category of labels is on. */
  labelsShown: boolean;
  labelCategories: LabelState;
  /** The live sound in the tower's detail card. */
  towerPlayer: ATCLivePlayer | null;
  /** The departures in the detail card of a railway station. */
  railBoard: { container: HTMLElement; id: string; controller: NationalRailBoard } | null;
};

/** One open airport scene, as its features share it. */
export type SceneContext = LastingInputs &
  SceneStage & {
    model: SceneModel;
    aircraftGroup: Group;
    /**
     * Real lights that go to whatever needs them. Shaders are compiled for a number of lights, so all of these are
     * there all night, dark or not, and none by day.
     */
    nightLights: Group;
    layers: SceneLayers;
    session: SceneSession;
    /** Every feature by its id; the one look-up for selection, focus, labels and search. */
    featureIndex: Map<string, SceneFeature>;
    /** Everything that can be chosen, by kinds. A tap asks the first ones first. */
    entitySources: EntitySource[];
    searchItems: SearchItem[];
    mapLabels: MapLabelEntry[];
    /** Mapped buildings round Taoyuan, which join the airport late. */
    contextBuildings?: ContextBuildingGroup;
    towerPreparation: ATCPreparationSession | null | undefined;

    gestures: GestureAdapter;
    intro: IntroCamera;
    overview: OverviewCamera;
    follow: FollowController;
    motion: CameraMotion;
    entitySelection: EntitySelection;
    selection: SelectionOperations;
    labelLayout: LabelLayout;
    /** Its `invalidate` makes the next pass over the labels a full one. */
    cameraChange: CameraChangeDetector;
    /** Opens the departures of a railway station in the detail card; only where there are national railways. */
    openStationBoard?: (station: SceneFeature) => void;
  };

/** The scene before anything can be selected: what the selection itself is made from. */
export type SteeredScene = Omit<SceneContext, 'selection'>;
/** The scene before its camera can be moved. */
export type StandingScene = Omit<SteeredScene, 'motion' | 'entitySelection' | 'follow'>;
export type FollowedScene = Omit<SteeredScene, 'motion' | 'entitySelection'>;
