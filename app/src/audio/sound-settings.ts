import { getSoundSettings, type SoundKey } from '../runtime/settings/sound-settings-store';
import { readStored, writeStored } from '../runtime/settings/storage';

const FIRST_RUN_STEPS: { marker: string; switches: Partial<Record<SoundKey, boolean>> }[] = [
  {
    marker: 'airport-app-sounds-v1',
    switches: { boarding: true, metro: true, ambience: true, background: false },
  },
  // A step of its own, because devices that have run the step above in an earlier version never run it again.
  { marker: 'airport-android-pov-v2', switches: { background: true } },
];

/** Sets the switches once per device. Later calls keep the user's choices. */
export function applyFirstRunSoundDefaults(): void {
  for (const { marker, switches } of FIRST_RUN_STEPS) {
    if (readStored(marker) === 'ready') continue;
    for (const [key, value] of Object.entries(switches)) getSoundSettings().set(key, value);
    writeStored(marker, 'ready');
  }
}
