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
/** Vertical shift: labels of trains stand above the point that they mark, those of railway stations below it. */
const SHIFT_PX = { train: -11, station: 18 };

/** State of a label after the last pass, and its box on the screen. */
type LabelState = { isShown: boolean | undefined; centreX: number; centreY: number; box: LabelBox };

/**
 * Creates the function that places all labels in each frame. It does nothing while neither the camera nor a setting has
 * changed.
 */
export function createMapLabelPass(context: SceneContext): () => void {
  const { traits, mapLabels, session, model, layers, camera, controls, viewport, featureIndex, follow } = context;
  const { comparesCentres, maxFacilityDistanceM = Number.POSITIVE_INFINITY } = traits.labels;
  /**
   * Distance from the `x` and `y` of a box to its centre, as a share of its size. Depending on the airport, they are
   * the centre itself or the top left corner.
   */
  const shareToCentre = comparesCentres ? 0 : 0.5;
  const updateInstruments = createMapInstruments(context);
  const labelStates: LabelState[] = [];
  const placedBoxes: LabelBox[] = [];
  const projected = new Vector3();
  const view: LabelView = { distanceM: 0, selectedId: undefined };
  const settings = createNumberWatch(8);
  let lastSelected: string | undefined;
  let lastFollowed: string | undefined;
  let hasFlights = false;

  const followedTrain = () => (follow.target?.kind === 'nationalTrain' ? follow.target.id : undefined);

  function addNewLabels(): void {
    while (labelStates.length < mapLabels.length) {
      hasFlights ||= mapLabels[labelStates.length]!.type === 'flight';
      labelStates.push({ isShown: undefined, centreX: 0, centreY: 0, box: { x: 0, y: 0, w: 0, h: 0 } });
    }
  }

  function checkForChangedSettings(): boolean {
    const { labelCategories, labelsShown, scenario, selection } = session;
    let switchBits = labelsShown ? 1 : 0;
    for (const name of LABEL_CATEGORIES) switchBits = switchBits * 2 + (labelCategories[name] === false ? 0 : 1);
    for (const name of LABEL_GROUPS) switchBits = switchBits * 2 + (model.groups[name]?.visible ? 1 : 0);
    settings.note(switchBits);
    settings.note(labelCategories['TRA'] === false ? 0 : 1);
    settings.note(labelCategories['THSR'] === false ? 0 : 1);
    settings.note(layers.nationalRail?.root.visible ? 1 : 0);
    settings.note(mapLabels.length);
    settings.note(scenario === 'planned' ? 1 : 0);
    settings.note(viewport.width);
    settings.note(viewport.height);
    const followed = followedTrain();
    const changed = settings.changed() || selection?.id !== lastSelected || followed !== lastFollowed;
    lastSelected = selection?.id;
    lastFollowed = followed;
    return changed;
  }

  /** Writes the label's place on the screen into `box`. Returns false if there is no free place. */
  function placeBox(label: MapLabelEntry, feature: SceneFeature | undefined, box: LabelBox): boolean {
    const isFacility = feature?.kind === 'facility' && label.id !== view.selectedId;
    if (isFacility && label.position.distanceTo(camera.position) > maxFacilityDistanceM) return false;
    projected.copy(label.position);
    if (label.type === 'flight') projected.y += FLIGHT_LIFT_M;
    projected.project(camera);
    if (Math.abs(projected.z) > 1) return false;
    const { width, height } = viewport;
    const shift = label.train ? SHIFT_PX.train : feature?.rail_system ? SHIFT_PX.station : 0;
    const centreX = (projected.x * 0.5 + 0.5) * width;
    const centreY = (0.5 - projected.y * 0.5) * height + shift;
    if (centreX < 0 || centreX > width || centreY < 0 || centreY > height) return false;

    box.w = labelWidth(label.type);
    box.h = HEIGHT_PX;
    box.x = centreX - shareToCentre * box.w;
    box.y = centreY - shareToCentre * HEIGHT_PX;
    const isOfTerminal = feature?.kind === 'terminal' || feature?.transport_guide;
    if (comparesCentres && isOfTerminal) {
      const freeBoxNearby = terminalLabelSlot(centreX, centreY, box.w, placedBoxes, viewport);
      if (freeBoxNearby) Object.assign(box, freeBoxNearby);
      return freeBoxNearby !== undefined;
    }
    return (label.train && label.id === view.selectedId) || !isCrowded(box);
  }

  function isCrowded(box: LabelBox): boolean {
    for (const other of placedBoxes) {
      const minSpacingX = ((other.w + box.w) / 2) * MIN_SPACING.ofMeanWidth;
      if (Math.abs(other.x - box.x) < minSpacingX && Math.abs(other.y - box.y) < MIN_SPACING.heightPx) return true;
    }
    return false;
  }

  function updateLabel(index: number): void {
    const label = mapLabels[index]!;
    const { element, id } = label;
    const last = labelStates[index]!;
    const feature = featureIndex.get(id);
    if (session.selection?.kind === 'feature') element.classList.toggle('selected', id === view.selectedId);
    if (label.train) setPressed(element, id !== '' && id === lastFollowed);

    const isShown = isLabelAllowed(context, view, label, feature) && placeBox(label, feature, last.box);
    if (isShown !== last.isShown) {
      last.isShown = isShown;
      element.style.display = isShown ? 'flex' : 'none';
    }
    if (!isShown) return;
    placedBoxes.push(last.box);
    const { x, y, w } = last.box;
    const centreX = x + shareToCentre * w;
    const centreY = y + shareToCentre * HEIGHT_PX;
    if (centreX !== last.centreX) element.style.left = `${(last.centreX = centreX)}px`;
    if (centreY !== last.centreY) element.style.top = `${(last.centreY = centreY)}px`;
  }

  return function layoutMapLabels() {
    addNewLabels();
    const hasCameraMoved = context.cameraChange.changed();
    if (!checkForChangedSettings() && !hasCameraMoved && !hasFlights) return;
    view.distanceM = camera.position.distanceTo(controls.target);
    view.selectedId = session.selection?.id;
    placedBoxes.length = 0;
    const selectedIndex = view.selectedId ? findLabelIndex(mapLabels, view.selectedId) : -1;
    if (selectedIndex >= 0) updateLabel(selectedIndex);
    for (let index = 0; index < mapLabels.length; index += 1) if (index !== selectedIndex) updateLabel(index);
    updateInstruments(view.distanceM);
  };
}

function findLabelIndex(labels: readonly MapLabelEntry[], id: string): number {
  for (let index = 0; index < labels.length; index += 1) if (labels[index]!.id === id) return index;
  return -1;
}

function setPressed(element: HTMLElement, pressed: boolean): void {
  const value = String(pressed);
  if (element.getAttribute('aria-pressed') !== value) element.setAttribute('aria-pressed', value);
}
