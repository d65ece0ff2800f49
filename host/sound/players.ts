import { readFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { resolve } from 'node:path';
import { bundleClassicScript } from '../../tools/pages/classic-scripts';
import type { HostRouter } from '../server/router';

const TRIAL = { id: 'trial-tower', script: '/__host/trial-player.js', page: '/__host/trial-player/{id}' };
const TRIAL_PAGE =
  '<!doctype html><meta charset="utf-8"><title>試用播放器</title><p>桌面主機的試用播放器：只有無線電雜訊。</p>';

/**
 * Environment variables for pages that are served from their sources. They replace the live radio of the control towers
 * by a player that plays only noise. The built app does not contain this player.
 */
export const TRIAL_TOWER_SETTINGS = {
  VITE_ATC_VIDEO_RCTP: TRIAL.id,
  VITE_ATC_VIDEO_RCSS: TRIAL.id,
  VITE_ATC_VIDEO_RCKH: TRIAL.id,
  VITE_ATC_EMBED_URL: TRIAL.page,
  VITE_ATC_WATCH_URL: TRIAL.page,
  VITE_ATC_API_URL: TRIAL.script,
};

/** Adds the scripts of the audio players, which pages load only when they need them. */
export function mountPlayers({ get }: HostRouter): void {
  const text = (type: string, content: string | Buffer) => ({
    status: 200,
    bytes: Buffer.from(content),
    contentType: `${type}; charset=utf-8`,
  });
  get('/__host/stream-player.js', async () =>
    text('text/javascript', await readFile(createRequire(import.meta.url).resolve('hls.js/dist/hls.light.min.js'))),
  );
  get(TRIAL.script, async () =>
    text(
      'text/javascript',
      await bundleClassicScript(resolve(import.meta.dirname, '../page/trial-player.ts'), 'trialPlayer'),
    ),
  );
  get(TRIAL.page.replace('{id}', TRIAL.id), () => text('text/html', TRIAL_PAGE));
}
