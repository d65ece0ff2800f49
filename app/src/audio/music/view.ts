/*
 * Builds the music panel's markup and shows the controller's state in it. createMusicView fills
 * the panel once and returns its controls, to which the caller attaches handlers, and a render
 * function to be called with each new state. The elements are reused between renders, so handlers
 * stay attached. The view itself remembers only which covers failed to load.
 */
import { iconButton } from '../../runtime/page/markup';
import { ctaIcon, setText } from '../../runtime/page/page-utilities';
import type { AirportMusicState } from './controller';

export const MUSIC_NAME = '音樂模式';

/**
 * Matches the controller's first state: muted, nothing playing and no track to skip.
 */
const MARKUP = `<header class="panel-heading"><h2>${MUSIC_NAME}</h2><button type="button" id="close-airport-music" class="small-icon" aria-label="關閉音樂模式">×</button></header>
  <p id="airport-music-status" class="note" role="status" hidden></p>
  <div class="airport-music-track">
    <img id="airport-music-cover" alt="專輯封面" hidden />
    <div id="airport-music-placeholder" role="img" aria-label="未提供專輯封面">${ctaIcon('music')}</div>
    <div class="airport-music-names"><strong id="airport-music-title"></strong><span id="airport-music-artist"></span></div>
  </div>
  <div class="airport-music-row">
    <button type="button" id="airport-music-play" title="播放" aria-label="播放"><span data-play>${ctaIcon('play')}</span><span data-pause hidden>${ctaIcon('pause')}</span></button>
    <span id="airport-music-time" role="timer" aria-label="播放時間">00:00 / 00:00</span>
    ${iconButton('airport-music-previous', '上一首', 'previous', 'disabled')}
    ${iconButton('airport-music-next', '下一首', 'next', 'disabled')}
  </div>
  <div class="airport-music-row">
    <button type="button" id="airport-music-mute" class="small-icon" title="取消靜音並播放" aria-label="取消靜音並播放" aria-pressed="true"><span data-muted>${ctaIcon('mute')}</span><span data-volume hidden>${ctaIcon('sound')}</span></button>
    <input type="range" id="airport-music-volume" min="0" max="100" value="0" aria-label="機場音樂音量" />
  </div>`;

/** Fills the panel. `toolButton`, in the tool bar, opens it. */
export function createMusicView(panel: HTMLElement, toolButton: HTMLElement) {
  // Must come before the lookups below, which expect these elements to exist.
  panel.innerHTML = MARKUP;
  const findElement = <Found extends HTMLElement>(name: string) =>
    panel.querySelector<Found>(`#airport-music-${name}`)!;
  const controls = {
    close: panel.querySelector<HTMLElement>('#close-airport-music')!,
    play: findElement('play'),
    mute: findElement('mute'),
    previous: findElement<HTMLButtonElement>('previous'),
    next: findElement<HTMLButtonElement>('next'),
    volume: findElement<HTMLInputElement>('volume'),
  };
  const cover = findElement<HTMLImageElement>('cover');
  // Without this memory, each render would request a broken cover again, as playback events arrive
  // repeatedly.
  const failedCovers = new Set<string | null>();

  // Sets the source only when it differs, so repeated renders of one track do not load the image
  // again. Image and placeholder are never shown together.
  function showCover(url: string | null): void {
    const isShown = Boolean(url) && !failedCovers.has(url);
    if (!isShown) cover.removeAttribute('src');
    else if (cover.getAttribute('src') !== url) cover.src = url!;
    cover.hidden = !isShown;
    findElement('placeholder').hidden = isShown;
  }
  cover.addEventListener('error', () => {
    // Reads the attribute, not the src property, because showCover compares with the address
    // exactly as the track gives it.
    failedCovers.add(cover.getAttribute('src'));
    showCover(null);
  });

  function render(state: AirportMusicState): void {
    const { track, muted, message } = state;
    // Follows the wish to play, so the button already offers a pause while the music loads. The
    // tool bar button shows actual playback instead.
    const isActive = state.wantsPlayback && !muted;
    toolButton.setAttribute('aria-pressed', String(state.playing));
    updateIconButton(controls.play, isActive ? '暫停' : '播放', isActive ? 'data-pause' : 'data-play');
    updateIconButton(controls.mute, muted ? '取消靜音並播放' : '靜音', muted ? 'data-muted' : 'data-volume');
    controls.mute.setAttribute('aria-pressed', String(muted));
    setText(findElement('time'), `${formatTime(state.position)} / ${formatTime(state.duration)}`);
    setText(findElement('status'), message);
    // An empty message hides the line, so it takes up no space.
    findElement('status').hidden = !message;
    setText(findElement('title'), track?.title ?? '');
    // An empty artist also falls back to the playlist's name, because of || instead of ??.
    setText(findElement('artist'), track?.artist || state.playlistName);
    showCover(track?.cover_url ?? null);
    // Skipping needs a known track, and the controller ignores it while muted.
    const canSkip = !muted && track !== null;
    controls.previous.disabled = !canSkip;
    controls.next.disabled = !canSkip;
    // The state's volume is 0 while muted, so the slider drops to 0 and returns on unmuting.
    // Rounding turns 0.35 into 35.
    controls.volume.value = String(Math.round(state.volume * 100));
  }

  return { controls, render };
}

/** Updates a button that has two icons. Only the icon with the attribute `iconAttribute` is shown. */
function updateIconButton(button: HTMLElement, name: string, iconAttribute: string): void {
  button.title = name;
  button.setAttribute('aria-label', name);
  // Relies on the icons being direct children of the button, each with its own data attribute.
  for (const child of button.children) child.toggleAttribute('hidden', !child.hasAttribute(iconAttribute));
}

/**
 * Hours appear only from 3600 seconds on: 61.9 gives 01:01 and 3725 gives 1:02:05.
 */
function formatTime(seconds: number): string {
  // An unknown duration such as NaN or Infinity, or a negative time, is shown as 00:00.
  const totalSeconds = Number.isFinite(seconds) ? Math.max(0, Math.floor(seconds)) : 0;
  const hours = Math.floor(totalSeconds / 3600);
  const minutesAndSeconds = [Math.floor(totalSeconds / 60) % 60, totalSeconds % 60]
    .map((count) => String(count).padStart(2, '0'))
    .join(':');
  return hours ? `${hours}:${minutesAndSeconds}` : minutesAndSeconds;
}
