import { escapeHtml } from '../../core/text';
import { tailBadgeMarkup } from '../../flights/airline-brands';
import { setText } from '../../runtime/page/page-utilities';
import {
  type Announcement,
  announcementDestinationMarkup,
  announcementScheduledLabel,
  announcementStageName,
} from './announcement-text';
import type { BoardingNotice } from './notices';

/** A boarding notice together with its announcement. */
export type BoardingCall = BoardingNotice & Announcement;

const SHOW_MS = 240;
const HIDE_MS = 180;
const EASING = 'cubic-bezier(.2,.8,.2,1)';
const SHOWN_KEYFRAME = { opacity: 1, transform: 'translate(-50%, 0)' };
const HIDDEN_KEYFRAME = { opacity: 0, transform: 'translate(-50%, 12px)' };

const currentKeyframe = (panel: HTMLElement): Keyframe => {
  const { opacity, transform } = getComputedStyle(panel);
  return { opacity, transform };
};

type AnnouncementPanelOptions = { onFlight(call: BoardingCall): void; onClose(): void };

/**
 * Controls the panel that shows the current boarding call. The live stream of the airport's sound has boarding calls of
 * its own, and their captions appear in this panel, too. While one is shown, `showEnd`, `hide` and `showQueue` change
 * nothing.
 */
export function bindAnnouncementPanel({ onFlight, onClose }: AnnouncementPanelOptions) {
  const panel = document.getElementById('boarding-announcement');
  const titleElement = document.getElementById('announcement-title');
  const textElement = document.getElementById('announcement-text');
  const queueElement = document.getElementById('announcement-queue');
  const flightButton = document.getElementById('announcement-flight') as HTMLButtonElement | null;
  const closeButton = document.getElementById('close-announcement');
  let shownCall: BoardingCall | undefined;
  let animation: Animation | undefined;

  if (closeButton) closeButton.onclick = onClose;
  if (flightButton) {
    flightButton.onclick = () => {
      if (shownCall) onFlight(shownCall);
    };
  }
  const isCaptionShown = (): boolean => panel?.dataset['povCaption'] !== undefined;

  function setVisible(shown: boolean): void {
    if (!panel) return;
    const wasHidden = panel.hidden;
    const from = wasHidden ? HIDDEN_KEYFRAME : currentKeyframe(panel);
    animation?.cancel();
    animation = undefined;
    panel.inert = !shown;
    if (shown) panel.removeAttribute('aria-hidden');
    else panel.setAttribute('aria-hidden', 'true');
    const skipsAnimation =
      matchMedia('(prefers-reduced-motion: reduce)').matches || typeof panel.animate !== 'function';
    if (skipsAnimation || (wasHidden && !shown)) {
      panel.hidden = !shown;
      return;
    }
    panel.hidden = false;
    const running = panel.animate([from, shown ? SHOWN_KEYFRAME : HIDDEN_KEYFRAME], {
      duration: shown ? SHOW_MS : HIDE_MS,
      easing: EASING,
      // keeps the last keyframe until `hidden` is set, so that the panel does not flash
      fill: shown ? 'none' : 'forwards',
    });
    animation = running;
    running.onfinish = () => {
      if (animation !== running) return;
      panel.hidden = !shown;
      running.cancel();
      animation = undefined;
    };
  }

  return {
    show(call: BoardingCall): void {
      shownCall = call;
      setText(titleElement, `正在廣播 · ${announcementStageName(call.spec)}`);
      if (flightButton) {
        const name = `切換至 ${call.spec.code} 航班視角`;
        flightButton.innerHTML = flightMarkup(call);
        flightButton.disabled = false;
        flightButton.title = name;
        flightButton.setAttribute('aria-label', name);
      }
      setText(textElement, call.chineseText);
      setVisible(true);
    },
    showEnd(titleText: string): void {
      if (!isCaptionShown()) setText(titleElement, titleText);
    },
    /** Hides the panel, with an animation unless `immediately`. */
    hide({ immediately = false } = {}): void {
      if (!panel || isCaptionShown()) return;
      if (immediately) panel.hidden = true;
      setVisible(false);
    },
    showQueue(length: number): void {
      if (!isCaptionShown()) setText(queueElement, length > 0 ? `接續播報 ${length} 則` : '');
    },
  };
}

function flightMarkup(call: BoardingCall): string {
  const { spec, airline } = call;
  const badge = tailBadgeMarkup({ code: spec.code, airline: spec.airline });
  const time = escapeHtml(announcementScheduledLabel(call));
  const place = boardingPlaceOf(call);
  return `${badge}<span class="announcement-route"><small>${escapeHtml(airline)}</small><strong>${escapeHtml(spec.code)}</strong>${announcementDestinationMarkup(call, spec)}<small>${time}</small></span><span class="announcement-place"><small>${place.label}</small><strong>${escapeHtml(place.name)}</strong></span>`;
}

/** Returns the place where passengers board, and the label above its name. */
function boardingPlaceOf(call: BoardingCall): { label: '登機門' | '候機室'; name: string } {
  const { spec, gate: announcedGate, displayGate } = call;
  const isSongshan = spec.airport === 'RCSS';
  // At Songshan, only the final call of a domestic flight names the gate. All other calls send the passengers to the
  // waiting area, and the panel adds the gate from the schedule.
  const isPlaceAnnounced = !isSongshan || (spec.stage === 'final' && spec.route_type === 'domestic');
  if (!isPlaceAnnounced) return { label: '登機門', name: displayGate.display };
  if (spec.boarding_location_type === 'lounge') return { label: '候機室', name: spec.lounge ?? '' };
  return { label: '登機門', name: isSongshan ? `${announcedGate} 號` : announcedGate };
}
