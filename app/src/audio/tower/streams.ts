import type { AirportCode } from '../../core/capabilities';

// Set at build time. In the URLs, {id} stands for the id of the video.
const {
  VITE_ATC_VIDEO_RCTP = '',
  VITE_ATC_VIDEO_RCSS = '',
  VITE_ATC_VIDEO_RCKH = '',
  VITE_ATC_EMBED_URL = 'https://www.youtube.com/embed/{id}',
  VITE_ATC_WATCH_URL = 'https://www.youtube.com/watch?v={id}',
  VITE_ATC_API_URL = 'https://www.youtube.com/iframe_api',
}: Record<string, string | undefined> = import.meta.env ?? {};

export type ATCStream = { name: string; featureId: string; videoId: string };

const TOWERS = {
  RCTP: { name: '桃園', featureId: 'TOWER', videoId: VITE_ATC_VIDEO_RCTP },
  RCSS: { name: '松山', featureId: 'TOWER', videoId: VITE_ATC_VIDEO_RCSS },
  RCKH: { name: '高雄', featureId: 'FACILITY-526614961', videoId: VITE_ATC_VIDEO_RCKH },
} satisfies Partial<Record<AirportCode, ATCStream>>;

/** The towers with a live stream of their radio: those for which the build has a valid video id. */
export const ATC_STREAMS: Readonly<Partial<Record<AirportCode, ATCStream>>> = Object.freeze(
  Object.fromEntries(Object.entries(TOWERS).filter(([, { videoId }]) => /^[\w-]{11}$/.test(videoId))),
);

export const PLAYER_API_URL = VITE_ATC_API_URL;
export const embedUrl = ({ videoId }: ATCStream): string => VITE_ATC_EMBED_URL.replace('{id}', videoId);
export const watchUrl = ({ videoId }: ATCStream): string => VITE_ATC_WATCH_URL.replace('{id}', videoId);
