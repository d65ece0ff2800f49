import { cargoEventText } from '../../../app/src/flights/flight-status-text';
import type { JourneyEvent } from '../../../app/src/journeys/journey-state';
import type { Device, DeviceNotification } from '../device';
import type { Dialogs } from '../dialogs';
import { showSettingInPanel } from '../panel-commands';

const SHOWN_MS = 8000;
const CHIME = '/static/audio/boarding-chime.mp3';

type NotifierOptions = { page: Window; device: Device; dialogs: Dialogs; onTap: () => void };

/**
 * Returns what the app opens after a tap on the notification of an event: a journey by its key, or the map packages.
 */
export const tapTargetOf = ({ key, airport }: JourneyEvent): string => key ?? `map:${airport}`;

/** `tapTarget` is what the app opens when the user taps the notification. */
type Notification = Omit<DeviceNotification, 'pending'> & { tapTarget: string };

export type Notifier = ReturnType<typeof createNotifier>;

/**
 * Shows notifications about journeys: as a banner over the page, and the latest one also in the host's panel. Both can
 * be tapped.
 */
export function createNotifier({ page, device, dialogs, onTap }: NotifierOptions) {
  let banner: HTMLElement | undefined;
  let hideTimer: ReturnType<typeof setTimeout> | undefined;

  const isAllowed = () => device.state.notificationPermission === 'granted';

  function hideBanner(): void {
    clearTimeout(hideTimer);
    banner?.remove();
    banner = undefined;
  }

  /**
   * Plays the sound of a notification. Fails before the first click or key press on the page, because browsers block
   * sound until then.
   */
  const playChime = () => new Audio(CHIME).play();

  function show({ tapTarget, ...notification }: Notification): void {
    device.set({ notification: { ...notification, pending: tapTarget } });
    hideBanner();
    banner = dialogs.createElement('button');
    banner.className = 'notice';
    banner.classList.toggle('dark', dialogs.isDark());
    banner.append(
      dialogs.createElement('strong', notification.title),
      dialogs.createElement('span', notification.body),
    );
    banner.addEventListener('click', onTap);
    dialogs.getLayer().append(banner);
    hideTimer = setTimeout(hideBanner, SHOWN_MS);
    playChime().catch((cause) => console.warn('The notification makes no sound', cause));
  }

  function showEvent(event: JourneyEvent, owner: string): void {
    const { title, body, is_cargo: isCargo } = event;
    const texts = isCargo
      ? { title: title.replaceAll('行程提醒', '貨運航班提醒'), body: cargoEventText(body) }
      : { title, body };
    show({ ...texts, owner, tapTarget: tapTargetOf(event) });
  }

  return {
    isAllowed,
    show,
    showEvent,
    playChime,

    /** Removes the latest notification from the screen. Returns it, or null if there is none. */
    removeLatest(): DeviceNotification | null {
      const { notification } = device.state;
      hideBanner();
      if (notification) device.set({ notification: null });
      return notification;
    },

    /** Asks the user to allow notifications. Does so only once, as phones do. */
    async askPermission(): Promise<void> {
      if (device.state.notificationPermission !== 'ask') return;
      const accepted = await dialogs.ask({
        title: '允許 Quillbay 傳送通知？',
        text: '行程提醒、航班異動與地圖更新會以裝置通知顯示。',
        accept: '允許',
        refuse: '不允許',
      });
      device.set({ notificationPermission: accepted ? 'granted' : 'denied' });
    },

    async openSettings(): Promise<void> {
      if (showSettingInPanel(page, 'notifications')) return;
      const setPermission = (notificationPermission: 'granted' | 'denied') => {
        device.set({ notificationPermission });
        return notificationPermission; // a result closes the dialog
      };
      await dialogs.open({
        title: '系統通知設定',
        text: `Quillbay 的通知目前${isAllowed() ? '已允許' : '未允許'}。`,
        actions: [
          { label: '不允許', run: () => setPermission('denied') },
          { label: '允許', main: true, run: () => setPermission('granted') },
        ],
      });
    },
  };
}
