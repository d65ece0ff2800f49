import type { Device, DeviceState } from '../native/device';
import { listenForSettingRequests, sendPanelCommand } from '../native/panel-commands';
import { createClockControls } from './clock-controls';
import { createButton } from './controls';
import { createLocationControls, createNotificationControls, createPhoneControls } from './device-controls';

type PanelOptions = {
  document: Document;
  device: Device;
  /** The frame that shows the app. */
  frame: HTMLIFrameElement;
  storage: Storage;
  fetcher: typeof fetch;
};

const NARROW_PX = 900;
const HIDDEN_KEY = 'host:panel-hidden';
const BAR_STYLES = { DARK: '深色', LIGHT: '淺色', DEFAULT: '預設' } satisfies Record<DeviceState['statusBar'], string>;

/**
 * Creates the host's panel beside the page. It simulates what users do with a phone, such as switching off the network,
 * and shows what a phone shows outside the app, such as notifications.
 */
export function createPanel({ document, device, frame, storage, fetcher }: PanelOptions): HTMLElement {
  const panel = document.createElement('aside');
  panel.className = 'host-strip';
  panel.setAttribute('aria-label', '桌面主機');
  const notice = document.createElement('p');
  notice.className = 'host-notice';
  notice.textContent = '航班、飛機、列車與客運均為模擬';
  const message = document.createElement('output');
  const report = document.createElement('output');

  const showMessage = (text: string) => {
    message.textContent = text;
  };
  const reloadApp = () => frame.contentWindow?.location.reload();
  const sendToApp = (command: Parameters<typeof sendPanelCommand>[1]) => {
    if (frame.contentWindow) sendPanelCommand(frame.contentWindow, command);
  };

  const { toggle, setHidden } = createToggle(document, panel, storage);
  const clockControls = createClockControls({ document, fetcher, reloadApp, showMessage });
  const phone = createPhoneControls(document, device, reloadApp);
  const location = createLocationControls({ document, device, storage, showMessage });
  const notifications = createNotificationControls(document, device, () => sendToApp('journey'));
  listenForSettingRequests(document.defaultView!, frame, {
    notifications() {
      setHidden(false);
      notifications.focus();
    },
  });

  function showState(state: Readonly<DeviceState>): void {
    for (const group of [phone, location, notifications]) group.showState(state);
    const bars = `狀態列 ${BAR_STYLES[state.statusBar]} · 導覽列 ${BAR_STYLES[state.navigationBar]}`;
    report.textContent = `${bars}\n震動 ${state.haptics} 次`;
  }
  device.subscribe(showState);
  showState(device.state);

  panel.append(
    toggle,
    notice,
    createButton(document, '‹ 返回鍵', () => sendToApp('back')),
    ...clockControls,
    ...phone.elements,
    ...location.elements,
    ...notifications.elements,
    message,
    report,
  );
  return panel;
}

/**
 * Creates the button that hides and shows the panel. In a narrow window, the open panel would cover the page, so the
 * panel is hidden whenever the window becomes narrow. In a wide one, it is as the user last left it.
 */
function createToggle(document: Document, panel: HTMLElement, storage: Storage) {
  const narrowWindow = document.defaultView!.matchMedia(`(width < ${NARROW_PX}px)`);
  const toggle = createButton(document, '', () => setHidden(!panel.classList.contains('is-hidden')));
  toggle.className = 'host-toggle';

  function setHidden(isHidden: boolean): void {
    panel.classList.toggle('is-hidden', isHidden);
    toggle.textContent = isHidden ? '‹' : '隱藏控制列 ›';
    toggle.setAttribute('aria-label', isHidden ? '顯示控制列' : '隱藏控制列');
    if (!narrowWindow.matches) storage.setItem(HIDDEN_KEY, String(isHidden));
  }

  const restoreVisibility = () => setHidden(narrowWindow.matches || storage.getItem(HIDDEN_KEY) === 'true');
  narrowWindow.addEventListener('change', restoreVisibility);
  restoreVisibility();
  return { toggle, setHidden };
}
