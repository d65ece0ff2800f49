/*
 * Keeps the labels of a metro network and decides at each placement which of them show. Stations
 * and exits are stored here with a fixed anchor, while trains are handed in with their own labels
 * and current positions. Both kinds share one label space, which each placement clears first, so a
 * label competes only with labels of its own run, and those placed earlier have the advantage.
 */
import { type Camera, Vector3 } from 'three';
import { applyRailIdentity } from '../kit/cards/identity';
import { CLEAR_OF_TOP_BAR, createLabelSpace, createTransitLabel, type TransitLabel } from '../kit/cards/labels';
import type { TrackPoint } from '../kit/network-data';
import { AIRPORT_LINE, SONGSHAN_AIRPORT, systemOf, type TaipeiStation } from './rail-data';

type LabelledTrain = { id: string; mapLabel: TransitLabel; position: Vector3; visible: boolean; underground: boolean };
type Place = { text: string; line: string; position: TrackPoint; underground: boolean; onPress(): void };

const ABOVE_PLACE_M = 12;
const LABEL_SPACING_PX = { x: 75, y: 22 };

export const isLabelledStation = ({ id, line, transfer }: TaipeiStation): boolean =>
  line === AIRPORT_LINE || id === SONGSHAN_AIRPORT || transfer === true;

/**
 * Creates the labels of stations, exits and trains. Stations' labels do not overlap each other, and neither do trains'.
 */
export function createTaipeiLabels(camera: Camera, network: { readonly visible: boolean; readonly xray: boolean }) {
  const places: { label: TransitLabel; anchor: Vector3; underground: boolean }[] = [];
  const labelSpace = createLabelSpace();
  const reserveLabelSpace = (x: number, y: number) => labelSpace.reserve(x, y, LABEL_SPACING_PX.x, LABEL_SPACING_PX.y);
  let showsTrains = false;
  let priorityTrain: LabelledTrain | undefined;

  function createLabel(line: string, onPress: () => void): TransitLabel {
    const label = createTransitLabel({
      className: 'metro-train',
      camera,
      margins: CLEAR_OF_TOP_BAR,
      onPress,
      fits: reserveLabelSpace,
    });
    applyRailIdentity(label.element, systemOf(line), line);
    return label;
  }

  function placeTrainLabel({ mapLabel, position, visible, underground }: LabelledTrain): void {
    mapLabel.place(position, showsTrains && visible && (!underground || network.xray));
  }
  // Skips the priority train by identity, because placeTrains has already placed it and a second
  // placement would compete with the space it reserved itself.
  function placeOtherTrainLabel(train: LabelledTrain): void {
    if (train !== priorityTrain) placeTrainLabel(train);
  }

  return {
    createTrainLabel: createLabel,
    addPlace({ text, line, position: [x, y, z], underground, onPress }: Place): void {
      const label = createLabel(line, onPress);
      label.element.textContent = text;
      // Keeps the labels of underground places above ground: a height of -20 counts as 0, which
      // puts the anchor at 12, while a station at 8 gets its anchor at 20.
      places.push({ label, anchor: new Vector3(x, Math.max(0, y) + ABOVE_PLACE_M, z), underground });
    },
    placeStations(show: boolean): void {
      labelSpace.clear();
      for (let i = 0; i < places.length; i++) {
        const { label, anchor, underground } = places[i];
        label.place(anchor, show && network.visible && (!underground || network.xray));
      }
    },
    /** Places the label of the train with the id `priorityId` before all others, so that it has priority. */
    placeTrains(show: boolean, trains: ReadonlyMap<string, LabelledTrain>, priorityId = ''): void {
      labelSpace.clear();
      // The two variables hand the arguments to placeOtherTrainLabel, so that forEach can take one
      // fixed function. Both must be set before the first label is placed.
      showsTrains = show;
      // An id that belongs to no train, such as that of a selected station, leaves no priority
      // train, and the map's order decides.
      priorityTrain = trains.get(priorityId);
      if (priorityTrain) placeTrainLabel(priorityTrain);
      trains.forEach(placeOtherTrainLabel);
    },
  };
}

export type TaipeiLabels = ReturnType<typeof createTaipeiLabels>;
