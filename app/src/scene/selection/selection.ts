import type { Object3D, Vector3 } from 'three';
import { atcSectionMarkup } from '../../audio/tower/markup';
import { createATCLivePlayer } from '../../audio/tower/player';
import type { ScenarioName } from '../../core/capabilities';
import { showDetail } from '../../runtime/page/panel-registry';
import { busStopDetailMarkup } from '../../transit/buses/stop-card';
import { focusPoint } from '../camera/follow';
import type { SceneFeature } from '../contracts/scene-data';
import { featureDisplayName, visualDescription } from '../contracts/scene-model';
import { findThing } from '../contracts/thing';
import { createScenarioSwitch } from '../panels/scenario-switch';
import type { SteeredScene } from '../start/scene-context';
import { busStopCard, featureCard, fillDetail, placeCard } from './detail-card';
import { featureFacts } from './feature-facts';
import { focusDistance } from './feature-focus';
import { createSelectionHighlight } from './highlight';
import { createNationalTrainSelection } from './national-train-selection';

export type SelectionOperations = {
  selectFeature(id: string): void;
  focusFeature(id: string): void;
  selectFlight(id: string): void;
  selectNationalTrain(serviceKey: string): void;
  /** Once a frame: drops a train that no longer runs. */
  syncNationalRailSelection(): void;
  closeDetail(): void;
  closeNationalRailBoard(): void;
  highlightSelection(object: Object3D | undefined): void;
  clearSelectionHighlight(): void;
  /** After a layer was shown or hidden. */
  refreshSelectionHighlight(): void;
  addMapLabel(id: string, markup: string, type: string, position: Vector3, extraClasses?: string): void;
  setScenario(scenario: ScenarioName): void;
};

const FLIGHT_LABEL = 'FLIGHT-';

/** The one thing that is selected in a scene: its card, its tint, its label, and the camera that goes there. */
export function createSelection(context: SteeredScene): SelectionOperations {
  const { airport, scene, model, camera, session, things, layers, follow, motion, featureIndex, busNetwork } = context;
  const highlight = createSelectionHighlight(scene);

  function closeNationalRailBoard(): void {
    const board = session.railBoard;
    session.railBoard = null;
    board?.controller.close();
  }

  function closeDetail(): void {
    closeNationalRailBoard();
    const detail = document.getElementById('detail');
    if (detail) detail.hidden = true;
    session.towerPlayer?.refresh();
  }

  function clearSelectionHighlight(): void {
    highlight.clear();
    for (const label of document.querySelectorAll('.map-label.selected')) label.classList.remove('selected');
  }

  function takeSelection(type: 'feature' | 'nationalTrain', id: string): void {
    session.towerPlayer?.dispose();
    session.towerPlayer = null;
    context.chosen.leave();
    motion.beginFollow(findThing(things, { kind: type, id }));
    clearSelectionHighlight();
    layers.traffic?.clearSelection();
    layers.metro?.clearSelection();
    layers.apm?.clearSelection();
    session.selection = { kind: type, id };
    showDetail();
  }

  function selectFeature(requestedId: string): void {
    closeNationalRailBoard();
    const id = featureIndex.get(requestedId)?.selection_id ?? requestedId;
    const feature = featureIndex.get(id);
    if (!feature) return;

    const { selection, towerPlayer } = session;
    if (towerPlayer && selection?.kind === 'feature' && selection.id === id) {
      motion.beginFollow(findThing(things, { kind: 'feature', id }));
      showDetail();
      towerPlayer.activate();
      focusFeature(id);
      return;
    }
    takeSelection('feature', id);
    if (feature.transport_guide && layers.transportGuide) {
      layers.transportGuide.open(id);
    } else {
      fillDetail(cardOf(feature), {
        'close-detail': closeDetail,
        'focus-feature': () => focusFeature(id),
        'detail-source': openSources,
      });
      if (feature.rail_system) context.openStationBoard?.(feature);
      if (hasTowerSound(feature)) session.towerPlayer = createTowerPlayer(feature);
      highlight.show(model.features.get(id));
      markLabels(id);
    }
    focusFeature(id);
  }

  function cardOf(feature: SceneFeature): string {
    const name = featureDisplayName(model, feature);
    if (feature.kind === 'place') return placeCard(feature, name);
    if (feature.kind === 'bus') return busStopCard(feature, name, busStopDetailMarkup(feature, busNetwork));
    const visual = visualDescription(model, feature.id);
    return featureCard({
      feature,
      name,
      visual,
      facts: featureFacts(feature, { airport, features: featureIndex.values(), visual }),
      towerMarkup: atcSectionMarkup(airport, feature),
    });
  }

  const hasTowerSound = ({ kind }: SceneFeature) =>
    kind !== 'place' && kind !== 'bus' && context.towerPreparation?.enabled === true;

  const createTowerPlayer = (feature: SceneFeature) =>
    createATCLivePlayer({
      airport,
      feature,
      prepared: context.towerPreparation?.prepared,
      audioOnly: true,
      isFollowing: () => follow.isFollowing('feature', feature.id),
      onRestore: () => selectFeature(feature.id),
      onStopFollow: motion.stopFollow,
    });

  function markLabels(id: string): void {
    for (const label of context.mapLabels) label.element.classList.toggle('selected', label.id === id);
  }

  function focusFeature(id: string): void {
    const feature = featureIndex.get(id);
    if (!feature) return;
    const distance = focusDistance(feature, camera.aspect);
    motion.moveCamera(focusPoint(feature).toArray(), distance, false, false, feature.focus_direction);
    nameView(featureDisplayName(model, feature));
  }

  const selectFlight = (id: string) => layers.traffic?.select(id);

  function addMapLabel(id: string, markup: string, type: string, position: Vector3, extraClasses = ''): void {
    const element = document.createElement('button');
    element.type = 'button';
    element.className = `map-label ${type} ${extraClasses}`.trimEnd();
    element.tabIndex = -1;
    element.innerHTML = markup;
    element.style.display = 'none'; // until the first pass has found its place
    element.addEventListener('click', () => {
      if (id.startsWith(FLIGHT_LABEL)) selectFlight(id.slice(FLIGHT_LABEL.length));
      else selectFeature(id);
    });
    document.getElementById('labels')?.append(element);
    context.mapLabels.push({ id, type, element, position });
    context.cameraChange.invalidate();
  }

  return {
    selectFeature,
    focusFeature,
    selectFlight,
    ...createNationalTrainSelection(context, { closeDetail, closeNationalRailBoard, takeSelection, nameView }),
    closeDetail,
    closeNationalRailBoard,
    highlightSelection: highlight.show,
    clearSelectionHighlight,
    refreshSelectionHighlight: highlight.refresh,
    addMapLabel,
    setScenario: createScenarioSwitch(context, { closeDetail, refreshHighlight: highlight.refresh }),
  };
}

function nameView(name: string): void {
  const line = document.getElementById('view-name');
  if (line) line.textContent = name;
}

function openSources(): void {
  const dialog = document.getElementById('sources-dialog') as HTMLDialogElement | null;
  if (!dialog?.open) dialog?.showModal();
}
