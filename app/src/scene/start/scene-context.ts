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
import type { SceneBatcher } from '../render/batches/scene-batcher';
import type { DistanceCulling } from '../render/distance-culling';
import type { DistantBatches } from '../render/distant-batches';
import type { PeripheralBuildingLod } from '../render/peripheral-buildings';
import type { SceneStage } from '../render/renderer';
import type { EntitySelection } from '../selection/entity-selection';
import type { SearchDialog, SearchItem } from '../selection/search-dialog';
import type { SelectionOperations } from '../selection/selection';
import type { RetainedInputs } from './scene-inputs';

/**
 * The layers of an open scene. They are added one after the other while the scene is built, and some airports lack some
 * of them. So read a layer when you need it, not while your own layer is created.
 */
export type SceneLayers = {
  coaches?: CoachLayer;
  traffic?: TrafficLayer;
  /** Taichung's official flight board. */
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
  distantObjectSimplifier?: DistantBlockLod;
  distantMeshMerger?: DistantBatches;
  sceneBatcher?: SceneBatcher;
};

/** The entity that the user has selected, whether the camera follows it or not. */
export type SceneSelection = FollowTarget | null;

/** The current state of the user's work with the scene. It is not stored. */
export type SceneSession = {
  scenario: ScenarioName;
  selection: SceneSelection;
  cameraTween: CameraTween | null;
  /** Whether the camera looks straight down. The button `top-view` shows this. */
  topView: boolean;
  /**
   * Whether the program is making a change right now, for example to the camera. Listeners then do not treat the change
   * as the user's.
   */
  isAutomaticAction: boolean;
  /** The camera controls' `minDistance` from before the camera came close to an aircraft. It is restored afterwards. */
  savedMinDistance: number | null;
  /** Whether any category of labels is visible. */
  labelsShown: boolean;
  labelCategories: LabelState;
  /** Player for the live sound in the control tower's detail card. */
  towerSoundPlayer: ATCLivePlayer | null;
  /** The departure board in the detail card of a railway station. */
  railBoard: { container: HTMLElement; id: string; controller: NationalRailBoard } | null;
};

/** Everything that belongs to an open airport scene. All code that adds something to the scene receives it. */
export type SceneContext = RetainedInputs &
  SceneStage & {
    model: SceneModel;
    aircraftGroup: Group;
    /**
     * Lights for vehicles and gates at night. Shaders are compiled for a certain number of lights, so this number never
     * changes at night: lights that are not needed are dark. By day, the whole group is hidden.
     */
    nightLights: Group;
    layers: SceneLayers;
    session: SceneSession;
    /** All features by id, for selection, camera, labels and search. */
    featureIndex: Map<string, SceneFeature>;
    /** Sources of the entities that can be selected, one for each kind. A tap checks the sources in this order. */
    entitySources: EntitySource[];
    searchItems: SearchItem[];
    mapLabels: MapLabelEntry[];
    /** Mapped buildings around Taoyuan's airport. They are added after the start. */
    contextBuildings?: ContextBuildingGroup;
    towerSoundPreparation: ATCPreparationSession | null | undefined;

    gestures: GestureAdapter;
    intro: IntroCamera;
    overview: OverviewCamera;
    follow: FollowController;
    motion: CameraMotion;
    entitySelection: EntitySelection;
    selection: SelectionOperations;
    labelLayout: LabelLayout;
    /** Detects whether the camera has moved since the labels were last updated. */
    cameraChange: CameraChangeDetector;
    /** Updates all labels in the next frame, even if the camera has not moved. */
    requestLabelUpdate(): void;
    /**
     * Opens the departure board of a railway station in the detail card. Undefined at airports without national
     * railways.
     */
    openStationBoard?: (station: SceneFeature) => void;
  };

/** The context while it is still being created, before entities can be selected. */
export type SceneBeforeSelection = Omit<SceneContext, 'selection'>;
/** The context while it is still being created, before the camera can follow an entity. */
export type SceneBeforeFollow = Omit<SceneBeforeSelection, 'motion' | 'entitySelection' | 'follow'>;
/** The context while it is still being created, before the camera can move to an entity. */
export type SceneBeforeMotion = Omit<SceneBeforeSelection, 'motion' | 'entitySelection'>;
