/*
 * Builds a plugin that looks up places through the host and asks the user before a journey is
 * planned. A search checks the simulated network state before it calls the host.
 */
import type { Device } from '../device';
import type { Dialogs } from '../dialogs';
import type { HostClient } from '../host-client';
import { type NativePlugin, nativeError } from '../plugin';

type AppPlacesOptions = { host: HostClient; device: Device; dialogs: Dialogs };

/** Searches for stations, towns and buildings in the data of the host, without internet access. */
export function createAppPlaces({ host, device, dialogs }: AppPlacesOptions): NativePlugin {
  return {
    name: 'AppPlaces',
    methods: {
      available: () => ({ available: true }),
      search({ query }) {
        if (device.state.network === 'offline') throw nativeError('目前沒有可用網路。', 'OFFLINE');
        // A missing query becomes an empty string. Encoding keeps special characters inside the
        // one parameter: `A&B` is sent as `A%26B`.
        return host.call(`places?query=${encodeURIComponent(String(query ?? ''))}`);
      },
      async confirmJourneyPlanning() {
        const approved = await dialogs.ask({
          title: '規劃這趟行程？',
          text: '規劃時會把出發地、目的地與時間送到 Quillbay 伺服器，以取得路線與班次。',
          accept: '開始規劃',
        });
        return { approved };
      },
    },
  };
}
