import { type Camera, Vector3 } from 'three';
import { applyRailIdentity } from '../kit/cards/identity';
import { CLEAR_OF_TOP_BAR, createLabelSpace, createTransitLabel, type TransitLabel } from '../kit/cards/labels';
import type { KaohsiungMetroNetwork } from './network';
import { CROSSING, type KaohsiungLine, type KaohsiungStation } from './rail-data';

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
const FOREMOST_STATIONS = new Set(['R4', 'R10', 'O5', 'R16', 'R6', 'R13', 'O1', 'OT1', 'C3', 'C14', 'C24']);

export const isLabelledStation = ({ id, transfer }: KaohsiungStation): boolean =>
  id === 'R4' || transfer === true || kaohsiungLabelledStations.has(id);

const PRIORITY = { chosenTrain: 4, chosenStation: 3, train: 2, foremost: 1, other: 0 };
const ABOVE_PLACE_M = 12;
const NEAR_M = 1800;
const CROSSING_APART_PX = 20;
/** Size of a label in pixels, including the gap to the next one. */
const BOX = { min: 30, perCharacter: 8, max: 306, height: 35 };

type Subject = { id: string; line: KaohsiungLine; underground: boolean; position: Vector3; onPress(): void };
type Entry = Subject & {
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
  const entries: Entry[] = [];
  const room = createLabelSpace();

  function add(subject: Subject, text: string, train?: Entry['train']) {
    const label = createTransitLabel({
      className: train ? 'metro-train' : 'metro-train metro-station',
      camera,
      margins: CLEAR_OF_TOP_BAR,
      onPress: subject.onPress,
      fits: (x, y) => !isCrowded || room.reserve(x, y, entry.width, BOX.height),
    });
    const entry: Entry = { ...subject, label, width: 0, train, priority: 0 };
    const element = applyRailIdentity(label.element, 'kaohsiung', subject.line);
    function write(words: string): void {
      element.textContent = words;
      entry.width = Math.min(BOX.max, BOX.min + BOX.perCharacter * words.length);
    }
    function remove(): void {
      element.remove();
      entries.splice(entries.indexOf(entry), 1);
    }
    write(text);
    entries.push(entry);
    return { element, write, remove };
  }

  function priorityOf({ id, train }: Entry, selected: string | undefined): number {
    if (train) return id === selected ? PRIORITY.chosenTrain : PRIORITY.train;
    if (id === selected) return PRIORITY.chosenStation;
    return FOREMOST_STATIONS.has(id) ? PRIORITY.foremost : PRIORITY.other;
  }

  function place({ id, line, underground, position, train, label }: Entry, asked: boolean): void {
    const isSeen =
      network.visible && network.lineVisible(line) && (network.xray || !underground) && train?.visible !== false;
    const isWanted =
      asked && isSeen && (underground || (!train && id !== '') || position.distanceTo(camera.position) <= NEAR_M);
    const aside = id === CROSSING.id ? -1 : Number(id === CROSSING.alias);
    label.offsetY = network.lineVisible('R') && network.lineVisible('O') ? aside * CROSSING_APART_PX : 0;
    label.place(position, isWanted);
  }

  return {
    /** `position` is not copied, so the label follows it. */
    addTrain: (subject: Omit<Subject, 'underground'>, text: string, train: { visible: boolean }) =>
      add({ ...subject, underground: subject.line !== 'C' }, text, train),
    /** Adds the label of a station, or of an exit, whose id is ''. */
    addPlace({ position: { x, y, z }, ...subject }: Subject, text: string): void {
      add({ ...subject, position: new Vector3(x, Math.max(0, y) + ABOVE_PLACE_M, z) }, text);
    },
    mark(selected: string | undefined): void {
      for (const { id, label } of entries) label.element.classList.toggle('selected', id === selected);
    },
    layOut(stations: boolean, trains: boolean, selected: string | undefined): void {
      room.clear();
      for (let i = 0; i < entries.length; i++) entries[i].priority = priorityOf(entries[i], selected);
      for (let priority = PRIORITY.chosenTrain; priority >= PRIORITY.other; priority--) {
        for (let i = 0; i < entries.length; i++) {
          if (entries[i].priority === priority) place(entries[i], entries[i].train ? trains : stations);
        }
      }
    },
    removeAll(): void {
      for (const { label } of entries.splice(0)) label.element.remove();
    },
  };
}

export type KaohsiungLabels = ReturnType<typeof createKaohsiungLabels>;
