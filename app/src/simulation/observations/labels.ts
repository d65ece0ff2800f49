/*
 * Creates a button for each observed aircraft and moves it over the aircraft in the scene. The
 * caller adds and removes labels by id, calls `update` to refresh text and opacity, and calls
 * `place` to position them for the camera. Labels share the entry objects, so both methods see an
 * aircraft's current position and motion without being handed them.
 */
import type { Camera, Object3D } from 'three';
import { createFlightLabels } from '../../traffic/fleet/flight-labels';
import type { ObservationEntry } from './entry';
import { displayName } from './rows';
import { type ObservationState, WAITING_PHASE } from './tracked-aircraft';
import { LAST_POSITION } from './tracker';

type ObservationLabelsOptions = {
  doc: Document;
  camera: Camera;
  group: Object3D;
  viewport(): { width: number; height: number };
  onPress(id: string): void;
};

const ESTIMATED_HEIGHT = '高度示意';

/** A label, with the values from which its text was made. The text is made again only when they change. */
type Label = { element: HTMLElement; entry: ObservationEntry; row?: object; status?: string; isSynthetic?: boolean };

/**
 * The order matters, since several flags can be set at once: an old position outranks waiting, and
 * waiting outranks an estimated path.
 */
function statusOf(motion: ObservationState | null): string {
  if (!motion) return ESTIMATED_HEIGHT;
  const { lastObserved: isAtLastKnownPosition, waiting: isWaitingForReport, estimated: isOnSimulatedPath } = motion;
  if (isAtLastKnownPosition) return LAST_POSITION;
  if (isWaitingForReport) return WAITING_PHASE;
  if (isOnSimulatedPath) return motion.phase ?? '';
  if (motion.ground) return '地面位置';
  return motion.predicted ? `位置外推 · ${ESTIMATED_HEIGHT}` : ESTIMATED_HEIGHT;
}

/** Labels every observed aircraft with its name, and whether its position is reported, estimated or old. */
export function createObservationLabels({ doc, camera, group, viewport, onPress }: ObservationLabelsOptions) {
  const placer = createFlightLabels({ camera, group, liftM: 0, viewport });
  const labels = new Map<string, Label>();

  function writeText(label: Label, isSynthetic: boolean): void {
    const { element, entry } = label;
    const status = statusOf(entry.motion);
    // Rows are compared by identity, so a changed report must come as a new object to be noticed.
    // A new label has no row yet, so its first text is written in any case.
    if (label.row === entry.row && label.status === status && label.isSynthetic === isSynthetic) return;
    Object.assign(label, { row: entry.row, status, isSynthetic });
    const text = `${displayName(entry.row)} · ${status}${isSynthetic ? ' · 合成' : ''}`;
    if (element.textContent !== text) element.textContent = text;
    element.classList.toggle('last-observed', status === LAST_POSITION);
  }

  return {
    add(entry: ObservationEntry): void {
      const { id } = entry.row;
      const element = Object.assign(doc.createElement('button'), { type: 'button', onclick: () => onPress(id) });
      element.className = 'map-label observation-preview';
      // Hidden until `place` gives it a position; otherwise it would show up away from its
      // aircraft.
      element.style.display = 'none';
      doc.getElementById('labels')?.append(element);
      labels.set(id, { element, entry });
    },
    remove(id: string): void {
      labels.get(id)?.element.remove();
      labels.delete(id);
    },
    mark(id: string, isSelected: boolean): void {
      labels.get(id)?.element.classList.toggle('selected', isSelected);
    },
    update(isFeedSynthetic: boolean): void {
      for (const label of labels.values()) {
        writeText(label, isFeedSynthetic);
        placer.fade(label.element, label.entry.motion?.opacity ?? 1);
        // Hides the label at once instead of leaving that to the next `place`.
        if (!label.entry.visible) placer.hide(label.element);
      }
    },
    place(show: boolean): void {
      for (const { element, entry } of labels.values()) {
        if (show && group.visible && entry.visible && entry.position) placer.placeOver(element, entry.position);
        else placer.hide(element);
      }
    },
  };
}
