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

/** With what its text was made of. */
type Label = { label: HTMLElement; entry: ObservationEntry; row?: object; status?: string; synthetic?: boolean };

function statusOf(motion: ObservationState | null): string {
  if (motion?.lastObserved) return LAST_POSITION;
  if (motion?.waiting) return WAITING_PHASE;
  if (motion?.estimated) return motion.phase ?? '';
  if (motion?.ground) return '地面位置';
  return motion?.predicted ? '位置外推 · 高度示意' : '高度示意';
}

/** A label over every observed aircraft, which says how much of its position is known. */
export function createObservationLabels({ doc, camera, group, viewport, onPress }: ObservationLabelsOptions) {
  const placer = createFlightLabels({ camera, group, liftM: 0, viewport });
  const labels = new Map<string, Label>();

  function writeText(written: Label, synthetic: boolean): void {
    const { label, entry } = written;
    const status = statusOf(entry.motion);
    if (written.row === entry.row && written.status === status && written.synthetic === synthetic) return;
    Object.assign(written, { row: entry.row, status, synthetic });
    const text = `${displayName(entry.row)} · ${status}${synthetic ? ' · 合成' : ''}`;
    if (label.textContent !== text) label.textContent = text;
    label.classList.toggle('last-observed', status === LAST_POSITION);
  }

  return {
    add(entry: ObservationEntry): void {
      const { id } = entry.row;
      const label = Object.assign(doc.createElement('button'), { type: 'button', onclick: () => onPress(id) });
      label.className = 'map-label observation-preview';
      label.style.display = 'none';
      doc.getElementById('labels')?.append(label);
      labels.set(id, { label, entry });
    },
    remove(id: string): void {
      labels.get(id)?.label.remove();
      labels.delete(id);
    },
    mark(id: string, isSelected: boolean): void {
      labels.get(id)?.label.classList.toggle('selected', isSelected);
    },
    write(synthetic: boolean): void {
      for (const written of labels.values()) {
        writeText(written, synthetic);
        placer.fade(written.label, written.entry.motion?.opacity ?? 1);
        if (!written.entry.visible) placer.hide(written.label);
      }
    },
    place(show: boolean): void {
      for (const { label, entry } of labels.values()) {
        if (show && group.visible && entry.visible && entry.position) placer.placeOver(label, entry.position);
        else placer.hide(label);
      }
    },
  };
}
