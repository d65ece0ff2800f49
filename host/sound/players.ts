import { readFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { resolve } from 'node:path';
import { bundleClassicScript } from '../../tools/pages/classic-scripts';
import type { HostResponse, HostRouter } from '../server/router';

// Airport pages play the live radio of the control towers in an embedded video player. During development, a stand-in
// replaces that player. It plays only noise.
const STAND_IN_PLAYER_SCRIPT_PATH = '/__host/trial-player.js';
const STAND_IN_VIDEO_ID = 'trial-tower';
const standInPlayerPagePath = (videoId: string): string => `/__host/trial-player/${videoId}`;
const STAND_IN_PLAYER_PAGE_HTML =
  '<!doctype html><meta charset="utf-8"><title>試用播放器</title><p>桌面主機的試用播放器：只有無線電雜訊。</p>';

/**
 * Environment variables for pages that are served from their sources. They make the pages use the stand-in player,
 * which the built app does not contain.
 */
export const STAND_IN_PLAYER_ENV = {
  VITE_ATC_VIDEO_RCTP: STAND_IN_VIDEO_ID,
  VITE_ATC_VIDEO_RCSS: STAND_IN_VIDEO_ID,
  VITE_ATC_VIDEO_RCKH: STAND_IN_VIDEO_ID,
  VITE_ATC_EMBED_URL: standInPlayerPagePath('{id}'), // the app replaces {id} by the id of the video
  VITE_ATC_WATCH_URL: standInPlayerPagePath('{id}'),
  VITE_ATC_API_URL: STAND_IN_PLAYER_SCRIPT_PATH,
};

const createTextResponse = (type: string, content: string | Buffer): HostResponse => ({
  status: 200,
  bytes: Buffer.from(content),
  contentType: `${type}; charset=utf-8`,
});

/**
 * Adds the script that plays live streams, and the script and the page of the stand-in for the control towers' radio.
 * Pages load them only when needed.
 */
export function mountPlayers({ get }: HostRouter): void {
  const streamPlayer = createRequire(import.meta.url).resolve('hls.js/dist/hls.light.min.js');
  get('/__host/stream-player.js', async () => createTextResponse('text/javascript', await readFile(streamPlayer)));

  const standInPlayerSource = resolve(import.meta.dirname, '../page/stand-in-player.ts');
  get(STAND_IN_PLAYER_SCRIPT_PATH, async () =>
    createTextResponse('text/javascript', await bundleClassicScript(standInPlayerSource, 'standInPlayer')),
  );
  get(standInPlayerPagePath(STAND_IN_VIDEO_ID), () => createTextResponse('text/html', STAND_IN_PLAYER_PAGE_HTML));
}
