import { Vector3 } from 'three';
import type { SceneFeature } from '../contracts/scene-data';
import { createNumberWatch } from '../frame/number-watch';
import { createMapInstruments } from '../panels/map-instruments';
import type { SceneContext } from '../start/scene-context';
import { isLabelAllowed, LABEL_CATEGORIES, LABEL_GROUPS, type LabelView, labelWidth } from './rules';
import { type LabelBox, terminalLabelSlot } from './terminal-label-slot';

export type MapLabelEntry = {
  id: string;
  type: string;
  element: HTMLElement;
  position: Vector3;
  /** Whether it belongs to a train of the national railways. */
  train?: boolean;
};

const HEIGHT_PX = 20;
// within these distances, labels count as overlapping and the later one is hidden
const MIN_SPACING = { ofMeanWidth: 0.6, heightPx: 24 };
const FLIGHT_LIFT_M = 26;
const CATEGORIES = [...LABEL_CATEGORIES, 'TRA', 'THSR'] as const;
/** Vertical shift: labels of trains stand above the point that they mark, those of railway stations below it. */
const SHIFT_PX = { train: -11, station: 18 };

/**
 * `isShown`, `shownX` and `shownY` are the label's visibility and position that were last written to the page. `box` is
 * its place in the current frame, and has the centre as x and y.
 */
type LabelState = { isShown: boolean | undefined; shownX: number; shownY: number; box: LabelBox };

/**
 * Creates the function that places all labels in each frame. It does nothing while neither the camera nor a setting has
 * changed.
 */
export function createMapLabelPass(context: SceneContext): () => void {
  const { airportDefinition, mapLabels, session, model, layers, camera, controls, viewport, featureIndex, follow } =
    context;
  const { hasCrowdedLabels, maxFacilityDistanceM = Number.POSITIVE_INFINITY } = airportDefinition.labels;
  const updateInstruments = createMapInstruments(context);
  const labelStates: LabelState[] = [];
  const placedBoxes: LabelBox[] = [];
  const projected = new Vector3();
  const view: LabelView = { distanceM: 0, selectedId: undefined };
  const lastInputs = createNumberWatch(CATEGORIES.length + LABEL_GROUPS.length + 6);
  let lastSelected: string | undefined;
  let lastFollowed: string | undefined;
  let hasFlights = false;

  const getFollowedTrainId = () => (follow.target?.kind === 'nationalTrain' ? follow.target.id : undefined);

  function addStatesOfNewLabels(): void {
    while (labelStates.length < mapLabels.length) {
      hasFlights ||= mapLabels[labelStates.length]!.type === 'flight';
      labelStates.push({ isShown: undefined, shownX: 0, shownY: 0, box: { x: 0, y: 0, w: 0, h: 0 } });
    }
  }

  /** Returns whether anything that affects the labels, except the camera, differs from the previous call. */
  function checkForChangedInputs(): boolean {
    const { labelCategories, labelsShown, scenario, selection } = session;
    lastInputs.compareWithPrevious(Number(labelsShown));
    for (const name of CATEGORIES) lastInputs.compareWithPrevious(Number(labelCategories[name] !== false));
    for (const name of LABEL_GROUPS) lastInputs.compareWithPrevious(Number(model.groups[name]?.visible === true));
    lastInputs.compareWithPrevious(Number(layers.nationalRail?.root.visible === true));
    lastInputs.compareWithPrevious(mapLabels.length);
    lastInputs.compareWithPrevious(Number(scenario === 'planned'));
    lastInputs.compareWithPrevious(viewport.width);
    lastInputs.compareWithPrevious(viewport.height);
    const followed = getFollowedTrainId();
    const hasChanged =
      lastInputs.endRoundAndCheckForChange() || selection?.id !== lastSelected || followed !== lastFollowed;
    lastSelected = selection?.id;
    lastFollowed = followed;
    return hasChanged;
  }

  function isTooFarAway({ id, position }: MapLabelEntry, feature: SceneFeature | undefined): boolean {
    if (feature?.kind !== 'facility' || id === view.selectedId) return false;
    return position.distanceTo(camera.position) > maxFacilityDistanceM;
  }

  /** Writes into `box` where the label belongs on the screen. Returns false if that is outside the view. */
  function projectLabel(label: MapLabelEntry, feature: SceneFeature | undefined, box: LabelBox): boolean {
    projected.copy(label.position);
    if (label.type === 'flight') projected.y += FLIGHT_LIFT_M;
    projected.project(camera);
    if (Math.abs(projected.z) > 1) return false;
    const { width, height } = viewport;
    box.w = labelWidth(label.type);
    box.h = HEIGHT_PX;
    box.x = (projected.x * 0.5 + 0.5) * width;
    box.y = (0.5 - projected.y * 0.5) * height + getVerticalShiftPx(label, feature);
    return box.x >= 0 && box.x <= width && box.y >= 0 && box.y <= height;
  }

  /**
   * Returns whether the label can be shown: it has room, or it belongs to the selected train. At an airport with
   * crowded labels, moves those of terminals and of stops in the transport guide up or down to find room.
   */
  function canPlaceLabel({ id, train }: MapLabelEntry, feature: SceneFeature | undefined, box: LabelBox): boolean {
    const canMove = hasCrowdedLabels && (feature?.kind === 'terminal' || feature?.transport_guide);
    if (canMove) return tryMoveToFreePlace(box);
    const isSelectedTrain = train && id === view.selectedId;
    return isSelectedTrain || !isOverlapping(box);
  }

  function tryMoveToFreePlace(box: LabelBox): boolean {
    const freePlace = terminalLabelSlot(box.x, box.y, box.w, placedBoxes, viewport);
    if (freePlace) Object.assign(box, freePlace);
    return freePlace !== undefined;
  }

  function isOverlapping(box: LabelBox): boolean {
    for (const other of placedBoxes) {
      const minSpacingX = ((other.w + box.w) / 2) * MIN_SPACING.ofMeanWidth;
      const spacingX = hasCrowdedLabels ? other.x - box.x : leftEdgeOf(other) - leftEdgeOf(box);
      if (Math.abs(spacingX) < minSpacingX && Math.abs(other.y - box.y) < MIN_SPACING.heightPx) return true;
    }
    return false;
  }

  function updateLabel(index: number): void {
    const label = mapLabels[index]!;
    const { element, id } = label;
    const state = labelStates[index]!;
    const { box } = state;
    const feature = featureIndex.get(id);
    if (session.selection?.kind === 'feature') element.classList.toggle('selected', id === view.selectedId);
    if (label.train) setPressed(element, id !== '' && id === lastFollowed);

    const isShown =
      isLabelAllowed(context, view, label, feature) &&
      !isTooFarAway(label, feature) &&
      projectLabel(label, feature, box) &&
      canPlaceLabel(label, feature, box);
    if (isShown !== state.isShown) {
      state.isShown = isShown;
      element.style.display = isShown ? 'flex' : 'none';
    }
    if (!isShown) return;
    placedBoxes.push(box);
    if (box.x !== state.shownX) element.style.left = `${box.x}px`;
    if (box.y !== state.shownY) element.style.top = `${box.y}px`;
    state.shownX = box.x;
    state.shownY = box.y;
  }

  return function layoutMapLabels() {
    addStatesOfNewLabels();
    const hasCameraMoved = context.cameraChange.changed();
    if (!checkForChangedInputs() && !hasCameraMoved && !hasFlights) return;
    view.distanceM = camera.position.distanceTo(controls.target);
    view.selectedId = session.selection?.id;
    placedBoxes.length = 0;
    const selectedIndex = view.selectedId ? findLabelIndex(mapLabels, view.selectedId) : -1;
    if (selectedIndex >= 0) updateLabel(selectedIndex);
    for (let index = 0; index < mapLabels.length; index += 1) if (index !== selectedIndex) updateLabel(index);
    updateInstruments(view.distanceM);
  };
}

const leftEdgeOf = ({ x: centreX, w }: LabelBox): number => centreX - w / 2;

function getVerticalShiftPx({ train }: MapLabelEntry, feature: SceneFeature | undefined): number {
  if (train) return SHIFT_PX.train;
  return feature?.rail_system ? SHIFT_PX.station : 0;
}

function findLabelIndex(labels: readonly MapLabelEntry[], id: string): number {
  for (let index = 0; index < labels.length; index += 1) if (labels[index]!.id === id) return index;
  return -1;
}

function setPressed(element: HTMLElement, pressed: boolean): void {
  const value = String(pressed);
  if (element.getAttribute('aria-pressed') !== value) element.setAttribute('aria-pressed', value);
}
