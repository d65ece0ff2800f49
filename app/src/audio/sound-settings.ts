import { getSoundSettings, type SoundKey } from '../runtime/settings/sound-settings-store';
import { readStored, writeStored } from '../runtime/settings/storage';

const FIRST_RUN_STEPS: { marker: string; switches: Partial<Record<SoundKey, boolean>> }[] = [
  {
    marker: 'airport-app-sounds-v1',
    switches: { boarding: true, metro: true, ambience: true, background: false },
  },
  // Sound behind a locked screen came later: a device that knew the app already gets it once.
  { marker: 'airport-android-pov-v2', switches: { background: true } },
];

/** Gives a new device its sounds. Once done, the user's choices stay as they are. */
export function applyFirstRunSoundDefaults(): void {
  for (const { marker, switches } of FIRST_RUN_STEPS) {
    if (readStored(marker) === 'ready') continue;
    for (const [key, value] of Object.entries(switches)) getSoundSettings().set(key, value);
    writeStored(marker, 'ready');
  }
}
