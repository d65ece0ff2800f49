import { getSoundSettings, type SoundKey } from '../runtime/settings/sound-settings-store';
import { readStored, writeStored } from '../runtime/settings/storage';

const FIRST_RUN_STEPS: { marker: string; switches: Partial<Record<SoundKey, boolean>> }[] = [
  {
    marker: 'airport-app-sounds-v1',
    switches: { boarding: true, metro: true, ambience: true, background: false },
  },
  // Background sound was added in a later version: this step also reaches devices on which the first one has run.
  { marker: 'airport-android-pov-v2', switches: { background: true } },
];

/** Applies the default switches once per device, so that later calls keep the user's choices. */
export function applyFirstRunSoundDefaults(): void {
  for (const { marker, switches } of FIRST_RUN_STEPS) {
    if (readStored(marker) === 'ready') continue;
    for (const [key, value] of Object.entries(switches)) getSoundSettings().set(key, value);
    writeStored(marker, 'ready');
  }
}
