/*
 * Keeps one list of label entries for trains, stations and exits, and decides which of them
 * appear. `placeAll` drives the placement: it clears the reserved screen space, ranks every entry,
 * then places the labels from the highest rank to the lowest. In a crowded view each label must
 * reserve its rectangle, so one placed earlier can keep a later one off the screen. Selection only
 * changes the order of placement and a CSS class, and visibility also depends on the network's
 * line switches and x-ray mode.
 */
import { type Camera, Vector3 } from 'three';
import { applyRailIdentity } from '../kit/cards/identity';
import { CLEAR_OF_TOP_BAR, createLabelSpace, createTransitLabel, type TransitLabel } from '../kit/cards/labels';
import type { KaohsiungMetroNetwork } from './network';
import { INTERCHANGE, type KaohsiungLine, type KaohsiungStation } from './rail-data';

const kaohsiungLabelledStations = new Set([
  'R10',
  'O5',
  'R11',
  'R16',
  'R6',
  'R13',
  'O1',
  'C3',
  'C14',
  'C18',
  'C20',
  'C24',
  'C30',
]);
const MAJOR_STATIONS = new Set(['R4', 'R10', 'O5', 'R16', 'R6', 'R13', 'O1', 'OT1', 'C3', 'C14', 'C24']);

export const isLabelledStation = ({ id, transfer }: KaohsiungStation): boolean =>
  id === 'R4' || transfer === true || kaohsiungLabelledStations.has(id);

/**
 * `placeAll` counts down through these values in steps of one, so they must stay whole numbers,
 * with `selectedTrain` the highest and `other` the lowest.
 */
const PRIORITY = { selectedTrain: 4, selectedStation: 3, train: 2, majorStation: 1, other: 0 };
const LABEL_ABOVE_PLACE_M = 12;
const LABEL_RANGE_M = 1800;
const INTERCHANGE_LABEL_SHIFT_PX = 20;
/** All exits share this id, because their labels are never marked as selected. */
export const EXIT_LABEL_ID = 'exit';
/** Size of a label, including the gap to the next one. */
const LABEL_PX = { minWidth: 30, perCharacter: 8, maxWidth: 306, height: 35 };

/** The interchange has a label for each of its two codes. They stand one above the other. */
function interchangeLabelOffsetY(stationId: string): number {
  // The two shifts leave 40 px between the labels, more than the label height of 35 px, so both
  // can reserve space even if the stations are drawn at the same point.
  if (stationId === INTERCHANGE.id) return -INTERCHANGE_LABEL_SHIFT_PX;
  if (stationId === INTERCHANGE.orangeCode) return INTERCHANGE_LABEL_SHIFT_PX;
  return 0;
}

type LabelSubject = { id: string; line: KaohsiungLine; underground: boolean; position: Vector3; onPress(): void };
type LabelEntry = LabelSubject & {
  label: TransitLabel;
  width: number;
  train: { visible: boolean } | undefined;
  priority: number;
};

type LabelOptions = { camera: Camera; network: KaohsiungMetroNetwork; isCrowded: boolean };

/**
 * Creates the labels of stations, exits and trains. If `isCrowded`, less important labels are hidden where they would
 * overlap.
 */
export function createKaohsiungLabels({ camera, network, isCrowded }: LabelOptions) {
  const entries: LabelEntry[] = [];
  const labelSpace = createLabelSpace();

  function addLabel(subject: LabelSubject, text: string, train?: LabelEntry['train']) {
    const label = createTransitLabel({
      className: train ? 'metro-train' : 'metro-train metro-station',
      camera,
      margins: CLEAR_OF_TOP_BAR,
      onPress: subject.onPress,
      // `entry` is declared only after this call, so the callback can run only once the label is
      // being placed. It reads the width at that time and thus follows later changes of the text.
      fits: (x, y) => !isCrowded || labelSpace.reserve(x, y, entry.width, LABEL_PX.height),
    });
    const entry: LabelEntry = { ...subject, label, width: 0, train, priority: 0 };
    const element = applyRailIdentity(label.element, 'kaohsiung', subject.line);
    function setLabelText(words: string): void {
      element.textContent = words;
      // The width is estimated from the number of characters, not measured: 5 characters give 30 +
      // 8 × 5 = 70 px, and from 35 characters on the limit of 306 px applies.
      entry.width = Math.min(LABEL_PX.maxWidth, LABEL_PX.minWidth + LABEL_PX.perCharacter * words.length);
    }
    function remove(): void {
      element.remove();
      entries.splice(entries.indexOf(entry), 1);
    }
    setLabelText(text);
    entries.push(entry);
    return { element, setLabelText, remove };
  }

  // A selected station ranks above the trains that are not selected, but any train ranks above the
  // other stations.
  function priorityOf({ id, train }: LabelEntry, selected: string | undefined): number {
    if (train) return id === selected ? PRIORITY.selectedTrain : PRIORITY.train;
    if (id === selected) return PRIORITY.selectedStation;
    return MAJOR_STATIONS.has(id) ? PRIORITY.majorStation : PRIORITY.other;
  }

  function placeLabel({ id, line, underground, position, train, label }: LabelEntry, isRequested: boolean): void {
    // Stations and exits have no `train`, so the last condition holds for them. Anything
    // underground needs x-ray mode, and `addTrain` counts every train outside line C as
    // underground.
    const isSubjectVisible =
      network.visible && network.lineVisible(line) && (network.xray || !underground) && train?.visible !== false;
    const isStation = !train && id !== EXIT_LABEL_ID;
    // The range limits only exits and trains above ground. Stations and everything underground
    // keep their labels at any distance.
    const isInRange = underground || isStation || position.distanceTo(camera.position) <= LABEL_RANGE_M;
    const areBothLinesVisible = network.lineVisible('R') && network.lineVisible('O');
    // With only one of the two lines on, a single interchange label is left, and it needs no
    // shift.
    label.offsetY = areBothLinesVisible ? interchangeLabelOffsetY(id) : 0;
    label.place(position, isRequested && isSubjectVisible && isInRange);
  }

  return {
    /** Adds a train's label. The label follows the vector `position`, which is not copied. */
    addTrain: (subject: Omit<LabelSubject, 'underground'>, text: string, train: { visible: boolean }) =>
      addLabel({ ...subject, underground: subject.line !== 'C' }, text, train),
    /** Adds the label of a station or an exit. For an exit, pass `EXIT_LABEL_ID` as `id`: all exit labels share it. */
    addPlace({ position: { x, y, z }, ...subject }: LabelSubject, text: string): void {
      // Heights below ground count as 0, so a station at -18 m gets its label at 12 m and a stop
      // at 0.28 m at 12.28 m. The label has a vector of its own, unlike that of a train.
      addLabel({ ...subject, position: new Vector3(x, Math.max(0, y) + LABEL_ABOVE_PLACE_M, z) }, text);
    },
    markSelected(selected: string | undefined): void {
      for (const { id, label } of entries) label.element.classList.toggle('selected', id === selected);
    },
    placeAll(stations: boolean, trains: boolean, selected: string | undefined): void {
      // Space reserved in the previous pass must go first, or labels would collide with their own
      // old rectangles.
      labelSpace.clear();
      for (let i = 0; i < entries.length; i++) entries[i].priority = priorityOf(entries[i], selected);
      for (let priority = PRIORITY.selectedTrain; priority >= PRIORITY.other; priority--) {
        for (let i = 0; i < entries.length; i++) {
          if (entries[i].priority === priority) placeLabel(entries[i], entries[i].train ? trains : stations);
        }
      }
    },
    removeAll(): void {
      // `splice(0)` empties the shared list and returns its former entries, so a later `placeAll`
      // finds nothing to place.
      for (const { label } of entries.splice(0)) label.element.remove();
    },
  };
}

export type KaohsiungLabels = ReturnType<typeof createKaohsiungLabels>;
