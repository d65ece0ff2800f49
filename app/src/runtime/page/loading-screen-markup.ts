import type { AirportCode } from '../../core/capabilities';

/** The pictures of the loading screen. They take turns in this order, starting with the airport's own `scene`. */
const SCENES = ['metro', 'check-in', 'duty-free', 'gate', 'cockpit', 'tower', 'spotters'] as const;
type LoadingScene = (typeof SCENES)[number];

const LOADING_SCREENS: Record<AirportCode, { scene: LoadingScene; title: string }> = {
  RCTP: { scene: 'tower', title: '正在建立桃園國際機場' },
  RCSS: { scene: 'spotters', title: '正在建立臺北松山機場' },
  RCKH: { scene: 'cockpit', title: '正在建立高雄國際機場' },
  RCMQ: { scene: 'tower', title: '正在建立臺中國際機場' },
};

export const PORTRAIT_SCREEN = '(max-width:720px) and (orientation:portrait)';

const pictureVersion = (scene: string) => (scene === 'spotters' ? 2 : 1);
export const landscapePicture = (scene: string): string =>
  `/static/loading/${scene}-landscape.webp?v=${pictureVersion(scene)}`;
export const portraitPicture = (scene: string): string =>
  scene === 'gate'
    ? '/static/loading/gate-portrait.png?v=2'
    : `/static/loading/${scene}-portrait.webp?v=${pictureVersion(scene)}`;

export const LOADING_LOGO = '/static/brand/quillbay-stacked-white.svg?v=1';

/** The loading screen of an airport page. The home page also shows it while it prepares the airport's map package. */
export function renderLoadingScreen(icao: AirportCode, steps = ''): string {
  const { scene, title } = LOADING_SCREENS[icao];
  return `<div id="loading" class="loading-screen" data-loading-index="${SCENES.indexOf(scene)}" data-loading-scene="${scene}">
      <div class="loading-background" aria-hidden="true">
        <picture data-loading-layer class="is-active">
          <source media="${PORTRAIT_SCREEN}" srcset="${portraitPicture(scene)}" />
          <img src="${landscapePicture(scene)}" alt="" fetchpriority="high" decoding="async" />
        </picture>
        <picture data-loading-layer><source media="${PORTRAIT_SCREEN}" /><img alt="" decoding="async" /></picture>
      </div>
      <div class="loading-content">
        <img class="loading-logo" src="${LOADING_LOGO}" width="2159" height="778" alt="Quillbay" />
        <h1 class="loading-title">${title}</h1>
        <p id="loading-message" class="loading-message" role="status">載入地理輪廓與外觀模型…</p>
        <div class="loading-progress" aria-hidden="true"><i></i></div>${steps}
      </div>
      <script type="application/json" data-loading-scenes>${JSON.stringify(SCENES)}</script>
    </div>`;
}
