import { AIRPORT_CODES, type AirportCode } from '../../core/capabilities';
import { LOADING_LOGO, PORTRAIT_SCREEN, renderLoadingScreen } from '../page/loading-screen-markup';
import { loadAfterVisiblePictures, waitForRetry } from '../page/picture-turn';

const FIRST_LAYER_SELECTOR = '[data-loading-layer]';
const AIRPORT_LOADING_SCREENS: ReadonlyMap<string, string> = new Map(
  AIRPORT_CODES.map((icao: AirportCode) => [icao, renderLoadingScreen(icao)]),
);

export type EntryArtworkOptions = {
  document?: Document;
  /** Called when the user presses Back, with the token that was passed to `show`. */
  onBack?: (entryToken: string) => void;
  isPortrait?: () => boolean;
};

/** Full-screen loading picture, shown on the home page while an airport's map package is prepared. */
export function createAirportEntryArtwork({
  document = globalThis.document,
  onBack = () => undefined,
  isPortrait = () => matchMedia(PORTRAIT_SCREEN).matches,
}: EntryArtworkOptions = {}) {
  const templates = new Map<string, DocumentFragment>();
  /** For each airport, the URL of its first loading picture. */
  const pictureUrls = new Map<string, string>();
  const preloadedImages = new Map<string, HTMLImageElement>();
  let isDisposed = false;
  let shownArtwork: { dialog: HTMLDialogElement; entryToken: string } | null = null;

  function preloadImage(url: string): void {
    if (isDisposed || preloadedImages.has(url)) return;
    const image = document.createElement('img');
    image.src = url;
    image.onerror = () => {
      preloadedImages.delete(url);
      // If the dialog opens before the retry, its <img> requests the picture itself.
      void waitForRetry().then(() => preloadImage(url));
    };
    image.decode?.().catch(() => undefined);
    preloadedImages.set(url, image);
  }

  const portrait = isPortrait();
  for (const [icao, markup] of AIRPORT_LOADING_SCREENS) {
    const template = document.createElement('template');
    template.innerHTML = markup;
    templates.set(icao, template.content);
    const layer = template.content.querySelector(FIRST_LAYER_SELECTOR)!;
    const source = portrait ? layer.querySelector('source')?.srcset : layer.querySelector('img')?.getAttribute('src');
    pictureUrls.set(icao, source!);
  }
  preloadImage(LOADING_LOGO); // Loaded at once, because it is small and has no fallback.
  loadAfterVisiblePictures(() => {
    for (const source of pictureUrls.values()) preloadImage(source);
  });

  /** Hides a picture that is still loading, and fades it in once it is decoded. */
  function fadeInLayer(layer: Element): void {
    layer.classList.remove('is-active');
    const image = layer.querySelector('img')!;
    image.decode?.().then(
      () => layer.classList.add('is-active'),
      () => undefined, // the dialog's background colours remain
    );
  }

  /** Closes the picture. With a token, only if it was shown with the same token. */
  function hide(entryToken?: string): void {
    if (!shownArtwork || (entryToken !== undefined && entryToken !== shownArtwork.entryToken)) return;
    const { dialog } = shownArtwork;
    shownArtwork = null;
    dialog.close();
    dialog.remove();
  }

  /** Shows an airport's loading picture. The token identifies this attempt to open the airport. */
  function show(airport: string, entryToken: string): void {
    const template = templates.get(airport);
    if (!template) throw new Error('不支援的機場。');
    hide();
    const dialog = document.createElement('dialog');
    dialog.className = 'app-airport-entry-artwork';
    dialog.setAttribute('aria-label', '正在載入機場地圖');
    dialog.setAttribute('aria-modal', 'true');
    dialog.append(template.cloneNode(true));
    dialog.querySelector('#loading')!.classList.add('art-ready');
    dialog.querySelector('#loading-message')!.textContent = '正在準備機場地圖與資源…';
    dialog.addEventListener('cancel', (event) => {
      event.preventDefault();
      onBack(entryToken);
    });
    const isPictureLoaded = Boolean(preloadedImages.get(pictureUrls.get(airport)!)?.naturalWidth);
    if (!isPictureLoaded) fadeInLayer(dialog.querySelector(FIRST_LAYER_SELECTOR)!);
    document.body.append(dialog);
    dialog.showModal();
    shownArtwork = { dialog, entryToken };
  }

  function dispose(): void {
    isDisposed = true;
    hide();
    preloadedImages.clear();
    templates.clear();
  }

  return { show, hide, dispose };
}
