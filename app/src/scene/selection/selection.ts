/*
 * Turns the airport's features into entities that can be selected, and returns the operations that
 * other parts of the scene use on them. `createSelection` adds a source to `entitySources`;
 * `entitySelection` asks it for an entity by id and then drives that entity's callbacks. These
 * create the card, mark the model and its labels, and start or end live content. The station board
 * and the tower's player live in `session`, so that closing a card and changing the selection act
 * on the same objects. The model's features and `featureIndex` are read here and not changed.
 */
import { Vector3 } from 'three';
import { atcSectionMarkup } from '../../audio/tower/markup';
import { type ATCLivePlayer, createATCLivePlayer } from '../../audio/tower/player';
import type { ScenarioName } from '../../core/capabilities';
import { readUserData, type SceneEntity } from '../contracts/entity';
import type { SceneFeature } from '../contracts/scene-data';
import { featureDisplayName, visualDescription } from '../contracts/scene-model';
import { createScenarioSwitch } from '../panels/scenario-switch';
import type { SceneBeforeSelection } from '../start/scene-context';
import { renderBusStopCard, renderFeatureCard, renderPlaceCard } from './detail-card';
import { featureFacts } from './feature-facts';
import { focusDistance } from './feature-focus';
import { createSelectionHighlight } from './highlight';

export type SelectionOperations = {
  selectFeature(id: string): void;
  /** Moves the camera to a feature without selecting it. */
  focusFeature(id: string): void;
  /**
   * Hides the card and closes the station board, but does not itself clear the selection.
   */
  closeDetail(): void;
  closeNationalRailBoard(): void;
  /** Updates the tint of the selected feature after a layer was shown or hidden. */
  refreshSelectionHighlight(): void;
  addMapLabel(id: string, markup: string, type: string, position: Vector3, extraClasses?: string): void;
  setScenario(scenario: ScenarioName): void;
};

/**
 * A tower without `focus_height` is looked at 27 m above the ground and a gate at 0. A
 * `focus_height` of 0 counts as given.
 */
const FOCUS_HEIGHTS_M: Record<string, number> = { tower: 27, landmark: 9 }; // used if a feature has no `focus_height`

/** Returns the point of a feature that the camera looks at. */
const focusPoint = ({ center: [x, z], focus_height, kind }: SceneFeature) =>
  new Vector3(x, focus_height ?? FOCUS_HEIGHTS_M[kind] ?? 0, z);

/**
 * Makes the airport's features selectable: creates their cards, their tint and their labels. `stopMarkup` returns the
 * content of a bus stop's card.
 */
export function createSelection(
  context: SceneBeforeSelection,
  stopMarkup: (stop: SceneFeature) => string,
): SelectionOperations {
  const {
    airport,
    scene,
    model,
    camera,
    session,
    entitySources,
    layers,
    follow,
    motion,
    entitySelection,
    featureIndex,
  } = context;
  const highlight = createSelectionHighlight(scene);
  // Goes through the shared selection, so features and other entities, such as trains, replace one
  // another as the selected one.
  const selectFeature = (id: string) => entitySelection.selectEntity('feature', id);

  function closeNationalRailBoard(): void {
    const board = session.railBoard;
    // Cleared before the board is closed, so that a call which comes back here during `close()`
    // finds nothing left to do.
    session.railBoard = null;
    board?.controller.close();
    board?.container.remove(); // while the page is hidden, the card stays open, and later gets a new board
  }

  function closeDetail(): void {
    closeNationalRailBoard();
    const detail = document.getElementById('detail');
    if (detail) detail.hidden = true;
    // Refreshed, not disposed of: the player belongs to the selection, which may outlast the
    // visible card.
    session.towerSoundPlayer?.refresh();
  }

  // Places and bus stops have cards of their own and return early. For all other kinds, the
  // description of the model goes into both the card and its facts.
  function renderCard(feature: SceneFeature): string {
    const name = featureDisplayName(model, feature);
    if (feature.kind === 'place') return renderPlaceCard(feature, name);
    if (feature.kind === 'bus') return renderBusStopCard(feature, name, stopMarkup(feature));
    const modelDescription = visualDescription(model, feature.id);
    return renderFeatureCard({
      feature,
      name,
      modelDescription,
      facts: featureFacts(feature, { airport, features: featureIndex.values(), modelDescription }),
      towerMarkup: atcSectionMarkup(airport, feature),
    });
  }

  /** Creates the player for the control tower's live sound. Returns null for all other features. */
  function createTowerPlayer(feature: SceneFeature): ATCLivePlayer | null {
    // Without a preparation, `enabled` is undefined and there is no player, just as when sound is
    // turned off.
    const { enabled: isSoundEnabled, prepared: preparedPlayer } = context.towerSoundPreparation ?? {};
    if (!isSoundEnabled) return null;
    return createATCLivePlayer({
      airport,
      feature,
      prepared: preparedPlayer,
      audioOnly: true,
      isFollowing: () => follow.isFollowing('feature', feature.id),
      // Restoring selects the tower again by the usual way, which brings back card, tint and
      // follow state together.
      onRestore: () => selectFeature(feature.id),
      onStopFollow: motion.stopFollow,
    });
  }

  // Goes through all labels, so the mark also disappears from those that do not belong to `id`.
  // When a selection ends, none keeps it.
  function markFeature(id: string, isSelected: boolean): void {
    if (isSelected) highlight.highlightSelection(model.features.get(id));
    else highlight.clearSelectionHighlight();
    for (const label of context.mapLabels) label.element.classList.toggle('selected', isSelected && label.id === id);
  }

  function findFeatureEntity(requestedId: string): SceneEntity | undefined {
    // Follows `selection_id` a single step: `HALL` with `selection_id` `T1` gives the entity of
    // `T1`. An id missing from the index stays as it is and fails the lookup below.
    const id = featureIndex.get(requestedId)?.selection_id ?? requestedId;
    const feature = featureIndex.get(id);
    if (!feature) return undefined;
    const guide = feature.transport_guide ? layers.transportGuide : undefined;
    const position = focusPoint(feature);
    // The card's content is created once per entity, at the first call of `card()`. Later calls
    // return the same string without `refresh`, so the live content is not started a second time.
    let markup: string | undefined;

    /** Adds what works only once the card is on the page: a station's departures, or the control tower's live sound. */
    function addLiveContent(): void {
      // The assertion is needed because a hoisted function does not keep the check for undefined
      // made above.
      if (feature!.rail_system) context.openStationBoard?.(feature!);
      session.towerSoundPlayer = createTowerPlayer(feature!);
    }

    return {
      kind: 'feature',
      id,
      followName: () => featureDisplayName(model, feature),
      position: () => position,
      isGone: () => false,
      viewDistanceM: focusDistance(feature, camera.aspect),
      viewDirection: feature.focus_direction,
      card() {
        // The transport guide shows such a feature itself, opened in `onSelectionChange`, so there
        // is no card beside it.
        if (guide) return null;
        const isNew = markup === undefined;
        markup ??= renderCard(feature);
        return { markup, actions: { 'detail-source': openSources }, ...(isNew && { refresh: addLiveContent }) };
      },
      // Wakes the tower's player if there is one, and has the card kept for it. With null, the
      // card may go.
      keepsCard() {
        session.towerSoundPlayer?.activate();
        return session.towerSoundPlayer !== null;
      },
      refresh: highlight.refreshSelectionHighlight,
      onSelectionChange(isSelected) {
        markFeature(id, isSelected);
        if (isSelected) {
          guide?.open(id);
          return;
        }
        // Ends what `addLiveContent` started. Without this, the board and the sound of the old
        // feature would outlive its selection.
        closeNationalRailBoard();
        session.towerSoundPlayer?.dispose();
        session.towerSoundPlayer = null;
      },
    };
  }
  entitySources.push({ kind: 'feature', find: findFeatureEntity, idOf: readUserData('featureId') });

  function focusFeature(id: string): void {
    // Takes the id literally and does not follow `selection_id`, unlike a selection.
    const feature = featureIndex.get(id);
    if (!feature) return;
    const distance = focusDistance(feature, camera.aspect);
    motion.moveCamera(focusPoint(feature).toArray(), distance, { direction: feature.focus_direction });
    motion.setViewName(featureDisplayName(model, feature));
  }

  function addMapLabel(id: string, markup: string, type: string, position: Vector3, extraClasses = ''): void {
    const element = document.createElement('button');
    element.type = 'button';
    element.className = `map-label ${type} ${extraClasses}`.trimEnd();
    // Keeps the labels out of the tab order; they still react to clicks.
    element.tabIndex = -1;
    // `markup` is inserted as HTML, so callers pass markup and not plain text.
    element.innerHTML = markup;
    element.style.display = 'none'; // hidden until the label layout has found a place for it
    element.addEventListener('click', () => selectFeature(id));
    document.getElementById('labels')?.append(element);
    context.mapLabels.push({ id, type, element, position });
    context.requestLabelUpdate();
  }

  return {
    selectFeature,
    focusFeature,
    closeDetail,
    closeNationalRailBoard,
    refreshSelectionHighlight: highlight.refreshSelectionHighlight,
    addMapLabel,
    setScenario: createScenarioSwitch(context, { closeDetail, refreshHighlight: highlight.refreshSelectionHighlight }),
  };
}

function openSources(): void {
  const dialog = document.getElementById('sources-dialog') as HTMLDialogElement | null;
  // `showModal` can throw on a dialog that is already open. If the page has no such dialog,
  // nothing happens.
  if (!dialog?.open) dialog?.showModal();
}
