/*
 * Turns the `persistent` flags of the sound and display stores into notes in the settings, and
 * rewrites the flight board's update line. Store notifications set two local flags and then run
 * `updateTexts`, which derives every text from them. A mutation observer runs the same function
 * when the elements change, including through its own writes, so a repeated run must settle on the
 * same result.
 */
import { setText } from '../page/page-utilities';
import { getDisplaySettings } from './display-settings';
import { getSoundSettings } from './sound-settings-store';

type Persistence = { subscribe(listener: (state: { persistent: boolean }) => void): () => void };

export type SettingsStorageOptions = {
  document?: Document;
  sound?: Persistence;
  display?: Persistence;
  events?: EventTarget;
};

const describeSoundStorage = (isPersistent: boolean) =>
  isPersistent ? '' : '此裝置無法儲存音效設定；本次選擇仍會套用。';
/**
 * A display failure takes precedence. If only sound storage fails, the text mentions display
 * settings alone, because claiming that all settings are saved would be false.
 */
const describeDisplayStorage = (isPersistent: boolean, isSoundPersistent: boolean) => {
  if (!isPersistent) return '此裝置無法儲存畫面設定；本次選擇仍會套用，重新開啟後需再選擇。';
  return isSoundPersistent ? '設定自動儲存於此裝置，所有機場共用。' : '畫面設定已儲存於此裝置。';
};

/**
 * Shows in the settings whether choices can be stored. Also shortens the text on the flight board that says when it was
 * last updated. Other modules write to the same elements, so an observer updates the texts again after each change.
 */
export function bindSettingsStorageStatus({
  document = globalThis.document,
  sound = getSoundSettings(),
  display = getDisplaySettings(),
  events = window,
}: SettingsStorageOptions = {}): () => void {
  const soundStatus = document.getElementById('sound-storage-status');
  const displayStatus = document.getElementById('display-storage-status');
  const boardUpdatedLine = document.getElementById('board-updated');
  const observedElements = [soundStatus, displayStatus, boardUpdatedLine].filter((element) => element !== null);
  // Pages may have just some of these elements. With none, nothing is observed or subscribed, and
  // the returned function does nothing.
  if (observedElements.length === 0) return () => undefined;

  let isSoundPersistent = true;
  let isDisplayPersistent = true;

  function shortenLastUpdatedText(): void {
    if (!boardUpdatedLine) return;
    const text = boardUpdatedLine.textContent ?? '';
    // For example, 來源更新延遲 · 資料擷取時間 12:30；顯示最近班表 becomes 最後更新 12:30. The result no longer matches
    // either pattern, so running again leaves it unchanged.
    setText(
      boardUpdatedLine,
      text.replace(/^(來源更新延遲 · )?資料擷取時間 /, '最後更新 ').replace('；顯示最近班表', ''),
    );
  }
  function showNote(element: HTMLElement | null, text: string): void {
    setText(element, text);
    // Assigns only on a difference, because setting `hidden` again would queue another mutation
    // record and run the observer without end.
    if (element && element.hidden !== (text === '')) element.hidden = text === '';
  }
  function updateTexts(): void {
    shortenLastUpdatedText();
    showNote(soundStatus, describeSoundStorage(isSoundPersistent));
    showNote(displayStatus, describeDisplayStorage(isDisplayPersistent, isSoundPersistent));
  }

  const observer = new MutationObserver(updateTexts);
  for (const element of observedElements) {
    observer.observe(element, {
      childList: true,
      characterData: true,
      subtree: true,
      attributes: true,
      attributeFilter: ['hidden'],
    });
  }
  // Both default stores call their listener while subscribing, so the texts are set before this
  // function returns.
  const unsubscribes = [
    sound.subscribe(({ persistent }) => {
      isSoundPersistent = persistent;
      updateTexts();
    }),
    display.subscribe(({ persistent }) => {
      isDisplayPersistent = persistent;
      updateTexts();
    }),
  ];

  function dispose(): void {
    observer.disconnect();
    // `splice(0)` empties the array, so a second call, such as on `pagehide` after a manual
    // disposal, unsubscribes nothing twice.
    for (const unsubscribe of unsubscribes.splice(0)) unsubscribe();
    events.removeEventListener('pagehide', dispose);
  }
  events.addEventListener('pagehide', dispose);
  return dispose;
}
