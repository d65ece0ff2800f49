import { readFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { resolve } from 'node:path';
import { bundleClassicScript } from '../../tools/pages/classic-scripts';
import type { HostResponse, HostRouter } from '../server/router';

// Airport pages play the live radio of the control towers in an embedded video player. During development, a stand-in
// replaces that player: the trial player, which plays only noise.
const TRIAL_PLAYER_SCRIPT = '/__host/trial-player.js';
const TRIAL_VIDEO_ID = 'trial-tower';
const trialPagePath = (videoId: string): string => `/__host/trial-player/${videoId}`;
const TRIAL_PAGE =
  '<!doctype html><meta charset="utf-8"><title>試用播放器</title><p>桌面主機的試用播放器：只有無線電雜訊。</p>';

/**
 * Environment variables for pages that are served from their sources. They make the pages use the trial player. The
 * built app does not contain it.
 */
export const TRIAL_PLAYER_ENV = {
  VITE_ATC_VIDEO_RCTP: TRIAL_VIDEO_ID,
  VITE_ATC_VIDEO_RCSS: TRIAL_VIDEO_ID,
  VITE_ATC_VIDEO_RCKH: TRIAL_VIDEO_ID,
  VITE_ATC_EMBED_URL: trialPagePath('{id}'), // the app replaces {id} by the id of the video
  VITE_ATC_WATCH_URL: trialPagePath('{id}'),
  VITE_ATC_API_URL: TRIAL_PLAYER_SCRIPT,
};

const createTextResponse = (type: string, content: string | Buffer): HostResponse => ({
  status: 200,
  bytes: Buffer.from(content),
  contentType: `${type}; charset=utf-8`,
});

/**
 * Adds the scripts of the audio players, which pages load only when they need them, and the page of the trial player.
 */
export function mountPlayers({ get }: HostRouter): void {
  const streamPlayer = createRequire(import.meta.url).resolve('hls.js/dist/hls.light.min.js');
  get('/__host/stream-player.js', async () => createTextResponse('text/javascript', await readFile(streamPlayer)));

  const trialPlayer = resolve(import.meta.dirname, '../page/trial-player.ts');
  get(TRIAL_PLAYER_SCRIPT, async () =>
    createTextResponse('text/javascript', await bundleClassicScript(trialPlayer, 'trialPlayer')),
  );
  get(trialPagePath(TRIAL_VIDEO_ID), () => createTextResponse('text/html', TRIAL_PAGE));
}
