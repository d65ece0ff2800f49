// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import { bindSettingsStorageStatus } from '../settings/settings-storage-status';
import { ctaIcon, patchDialogFocus } from './page-utilities';
import { showDetail, togglePanel } from './panel-registry';

const $ = (id: string) => document.getElementById(id)!;
beforeEach(() => {
  document.body.innerHTML = '';
});

test('opens one tool panel at a time, and the detail card only without a panel', () => {
  // The layer panel and the detail card both start visible, so opening the camera panel has to
  // hide two elements and show one.
  document.body.innerHTML =
    '<i id="layer-panel"></i><i id="camera-panel" hidden></i><i id="airport-music-panel" hidden></i><i id="detail"></i>';
  const shown = () =>
    [...document.body.children].filter((element) => !(element as HTMLElement).hidden).map((e) => e.id);
  expect(togglePanel('camera-panel')).toBe(true);
  expect(shown()).toEqual(['camera-panel']);
  expect(togglePanel('camera-panel')).toBe(false);
  // Closing a panel does not bring the detail card back, because togglePanel touches the card only
  // when it opens something. Nothing is visible now.
  expect(shown()).toEqual([]);
  togglePanel('layer-panel');
  showDetail();
  expect(shown()).toEqual(['detail']);
});

test('takes icons from the sprite unless they are drawn in code', () => {
  expect(ctaIcon('search')).toContain('#icon-search"');
  expect(ctaIcon('up')).not.toBe(ctaIcon('down'));
  expect(ctaIcon('plane')).toContain('plane-icon');
});

test("moves the focus from a dialog's close button to its heading", () => {
  document.body.innerHTML = `<dialog id="a"><button id="close-a"></button><h2 id="title">設定</h2></dialog>
    <dialog id="b"><input id="field"><h2>搜尋</h2></dialog>`;
  // This plain object takes the place of the dialog prototype, so the patch replaces showModal
  // here and HTMLDialogElement.prototype stays as it is for other tests.
  const dialogs = {
    showModal(this: HTMLDialogElement) {
      this.open = true;
      this.querySelector<HTMLElement>('button, input')!.focus(); // As browsers do.
    },
  };
  patchDialogFocus(dialogs);
  // The first control is a button whose id starts with "close-", so the focus moves on to the
  // heading.
  dialogs.showModal.call($('a') as HTMLDialogElement);
  expect(document.activeElement).toBe($('title'));
  // The first control here is an input, which is no close button, so it keeps the focus.
  dialogs.showModal.call($('b') as HTMLDialogElement);
  expect(document.activeElement).toBe($('field'));
});

test('keeps the texts about storage, even if other modules write them', async () => {
  document.body.innerHTML = `<p id="sound-storage-status"></p><p id="display-storage-status"></p>
    <p id="board-updated">資料擷取時間 12:30；顯示最近班表</p>`;
  const store = () => {
    const listeners = new Set<(state: { persistent: boolean }) => void>();
    return {
      listeners,
      tell(persistent: boolean) {
        for (const listener of listeners) listener({ persistent });
      },
      subscribe(listener: (state: { persistent: boolean }) => void) {
        listeners.add(listener);
        // A new subscriber hears at once that storage works, so the texts checked right after
        // binding come from this first call.
        listener({ persistent: true });
        return () => listeners.delete(listener) && undefined;
      },
    };
  };
  const [sound, display] = [store(), store()];
  const dispose = bindSettingsStorageStatus({ sound, display, events: new EventTarget() });
  expect($('board-updated').textContent).toBe('最後更新 12:30');
  expect($('sound-storage-status').hidden).toBe(true);
  expect($('display-storage-status').textContent).toBe('設定自動儲存於此裝置，所有機場共用。');

  sound.tell(false);
  expect($('sound-storage-status').hidden).toBe(false);
  expect($('display-storage-status').textContent).toBe('畫面設定已儲存於此裝置。');
  display.tell(false);
  // Plays another module that writes the success text over the failure text. The test then waits,
  // because the correction need not come in the same turn.
  $('display-storage-status').textContent = '設定自動儲存於此裝置，所有機場共用。';
  await vi.waitFor(() =>
    expect($('display-storage-status').textContent).toBe(
      '此裝置無法儲存畫面設定；本次選擇仍會套用，重新開啟後需再選擇。',
    ),
  );
  dispose();
  // Set sizes cannot be negative, so a sum of 0 proves that both stores have lost their listeners.
  expect(sound.listeners.size + display.listeners.size).toBe(0);
});
