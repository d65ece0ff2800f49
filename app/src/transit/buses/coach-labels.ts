import type { Camera } from 'three';
import { createTransitLabel, NO_MARGINS, type TransitLabel } from '../kit/cards/labels';
import { endpointTexts, operatorText } from './arrivals';
import { COACH_STATES, type PreparedCoach } from './coaches';

type CoachLabel = { label: TransitLabel; lastUsedFrame: number; coach?: PreparedCoach; state?: string };

const ABOVE_COACH_M = 6;
const OVERHANG = 0.05; // As a share of the view. Lets a label slide out of the view instead of vanishing at its edge.

/** Keeps a label for each drawn coach. In each frame, call `update` for every drawn coach, then `removeUnused`. */
export function createCoachLabels(parent: HTMLElement | null, camera: Camera, onPress: (id: string) => void) {
  const labels = new Map<string, CoachLabel>();
  let currentFrame = 0;

  function createLabel(id: string): CoachLabel {
    const label = createTransitLabel({
      className: 'bus bus-vehicle',
      camera,
      parent,
      margins: NO_MARGINS,
      overhang: OVERHANG,
      onPress: () => onPress(id),
    });
    const coachLabel = { label, lastUsedFrame: currentFrame };
    labels.set(id, coachLabel);
    return coachLabel;
  }

  function update(coach: PreparedCoach, shouldShow: boolean, isSelected: boolean): void {
    const coachLabel = labels.get(coach.id) ?? createLabel(coach.id);
    const { element } = coachLabel.label;
    const { route, pose } = coach;
    coachLabel.lastUsedFrame = currentFrame;
    if (coachLabel.coach !== coach || coachLabel.state !== pose.state) {
      Object.assign(coachLabel, { coach, state: pose.state });
      element.textContent = [route, COACH_STATES[pose.state]].filter(Boolean).join(' · ');
      element.title = [operatorText(coach), route, endpointTexts(coach).join(' → ')].filter(Boolean).join(' · ');
    }
    if (coachLabel.label.place(pose, shouldShow, ABOVE_COACH_M)) element.classList.toggle('selected', isSelected);
  }

  function removeIfUnused({ label, lastUsedFrame }: CoachLabel, id: string): void {
    if (lastUsedFrame === currentFrame) return;
    label.element.remove();
    labels.delete(id);
  }

  function removeUnused(): void {
    labels.forEach(removeIfUnused);
    currentFrame++;
  }

  function removeAll(): void {
    for (const { label } of labels.values()) label.element.remove();
    labels.clear();
  }

  return { update, removeUnused, removeAll };
}
