import type { Camera } from 'three';
import { createTransitLabel, NO_MARGINS, type TransitLabel } from '../kit/cards/labels';
import { endpointTexts, operatorText } from './arrivals';
import { COACH_STATES, type PreparedCoach } from './coaches';

type CoachLabel = { label: TransitLabel; frame: number; coach?: PreparedCoach; state?: string };

const ABOVE_COACH_M = 6;
const OVERHANG = 0.05; // As a share of the view. Lets a label slide out of the view instead of vanishing at its edge.

/** Keeps a label for each drawn coach. In each frame, call `show` for every drawn coach, then `commit`. */
export function createCoachLabels(parent: HTMLElement | null, camera: Camera, onPress: (id: string) => void) {
  const labels = new Map<string, CoachLabel>();
  let frame = 0;

  function createLabel(id: string): CoachLabel {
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

  function show(coach: PreparedCoach, isWanted: boolean, isSelected: boolean): void {
    const entry = labels.get(coach.id) ?? createLabel(coach.id);
    const { element } = entry.label;
    const { route, pose } = coach;
    entry.frame = frame;
    if (entry.coach !== coach || entry.state !== pose.state) {
      Object.assign(entry, { coach, state: pose.state });
      element.textContent = [route, COACH_STATES[pose.state]].filter(Boolean).join(' · ');
      element.title = [operatorText(coach), route, endpointTexts(coach).join(' → ')].filter(Boolean).join(' · ');
    }
    if (entry.label.place(pose, isWanted, ABOVE_COACH_M)) element.classList.toggle('selected', isSelected);
  }

  function removeIfNotShown(entry: CoachLabel, id: string): void {
    if (entry.frame === frame) return;
    entry.label.element.remove();
    labels.delete(id);
  }

  function commit(): void {
    labels.forEach(removeIfNotShown);
    frame++;
  }

  function removeAll(): void {
    for (const { label } of labels.values()) label.element.remove();
    labels.clear();
  }

  return { show, commit, removeAll };
}
