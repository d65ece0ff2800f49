/*
 * Provides the display name of a train and keeps the follow button in line with the current follow
 * target. Both work from the values passed in and keep no state.
 */
import type { NationalTrain } from '../../transit/national-rail/trains/train-pool';
import type { ThingKey } from '../contracts/thing';

/** A train without a service has no better name. */
export function nationalTrainName(train: Pick<NationalTrain, 'serviceKey' | 'serviceRow'> | undefined): string {
  if (!train?.serviceRow) return '列車';
  // A key that starts with `THSR/` gives 高鐵; any other prefix, such as `TRA/`, gives 臺鐵.
  const railway = train.serviceKey.startsWith('THSR/') ? '高鐵' : '臺鐵';
  return `${railway} ${train.serviceRow.train} 次 · 往 ${train.serviceRow.destination}`;
}

/** The follow button in the detail card of the selected train. */
export function syncNationalTrainFollowButton(
  followed: { kind: string; id: string } | null,
  selection: ThingKey | null,
): void {
  const button = document.getElementById('follow-national-train');
  if (!button) return;
  // Without a followed train or a selection this is 'false', as undefined never equals a followed
  // id.
  const pressed = String(followed?.kind === 'nationalTrain' && followed.id === selection?.id);
  // `aria-pressed` doubles as the record of the last state, so repeated calls leave the label
  // alone.
  if (button.getAttribute('aria-pressed') === pressed) return;
  button.setAttribute('aria-pressed', pressed);
  const text = button.querySelector('span');
  if (text) text.textContent = pressed === 'true' ? '停止跟隨' : '跟隨列車';
}
