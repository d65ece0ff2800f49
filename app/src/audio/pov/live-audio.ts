/*
 * Chooses the player by whether the runtime object offers a native binding. Without one, the page
 * stream receives all options; with one, only the shared options are passed on, together with
 * callbacks that connect the player to the common state.
 */
import { currentRuntime } from '../../runtime/runtime-object';
import { getSoundSettings } from '../../runtime/settings/sound-settings-store';
import type { NativeLiveStream } from './binding';
import { createPageStream, type PageStreamOptions, type PovLiveAudio } from './page-stream';
import { getListeningPlace, getMusicLevel, setLiveStreamControls, setPovLivePlaying } from './state';

/** Plays the live stream of the scene's sounds: in the app with the native player, otherwise in the page. */
export function createPovLiveAudio({
  airport = '',
  settings = getSoundSettings(),
  document: page = document,
  events = window,
  ...otherOptions
}: Partial<PageStreamOptions> = {}): NativeLiveStream | PovLiveAudio {
  const shared = { airport, settings, document: page, events };
  const createNativeStream = currentRuntime()?.bindNativePOV;
  if (!createNativeStream) return createPageStream({ ...shared, ...otherOptions });
  const nativeStream = createNativeStream({
    ...shared,
    getScope: getListeningPlace,
    getLevel: getMusicLevel,
    onClaim: setPovLivePlaying,
  });
  // createPageStream() registers its controls itself, whereas the native stream has to be
  // registered here.
  setLiveStreamControls(nativeStream);
  return nativeStream;
}
