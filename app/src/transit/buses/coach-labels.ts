import type { Camera } from 'three';
import { createTransitLabel, NO_MARGINS, type TransitLabel } from '../kit/cards/labels';
import { endpointTexts, operatorText } from './arrivals';
import { COACH_STATES, type PreparedCoach } from './coaches';

type CoachLabel = { label: TransitLabel; frame: number; coach?: PreparedCoach; state?: string };

const ABOVE_COACH_M = 6;
const OVERHANG = 0.05; // of the view: a label leaves it bit by bit

/** A label for each coach that is drawn. A frame calls `show` for each of them, then `commit`. */
export function createCoachLabels(parent: HTMLElement | null, camera: Camera, onPress: (id: string) => void) {
  const labels = new Map<string, CoachLabel>();
  let frame = 0;

  function create(id: string): CoachLabel {
    const label = createTransitLabel({
      className: 'bus bus-vehicle',
      camera,
      parent,
      margins: NO_MARGINS,
      overhang: OVERHANG,
      onPress: () => onPress(id),
    });
    const entry = { label, frame };
    labels.set(id, entry);
    return entry;
  }

  function show(coach: PreparedCoach, wanted: boolean, selected: boolean): void {
    const entry = labels.get(coach.id) ?? create(coach.id);
    const { element } = entry.label;
    const { route, pose } = coach;
    entry.frame = frame;
    if (entry.coach !== coach || entry.state !== pose.state) {
      Object.assign(entry, { coach, state: pose.state });
      element.textContent = [route, COACH_STATES[pose.state]].filter(Boolean).join(' · ');
      element.title = [operatorText(coach), route, endpointTexts(coach).join(' → ')].filter(Boolean).join(' · ');
    }
    if (entry.label.place(pose, wanted, ABOVE_COACH_M)) element.classList.toggle('selected', selected);
  }

  function dropUnseen(entry: CoachLabel, id: string): void {
    if (entry.frame === frame) return;
    entry.label.element.remove();
    labels.delete(id);
  }

  function commit(): void {
    labels.forEach(dropUnseen);
    frame++;
  }

  return { show, commit };
}
