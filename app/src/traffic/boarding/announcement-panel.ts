import { escapeHtml } from '../../core/text';
import { tailBadgeMarkup } from '../../flights/airline-brands';
import { setText } from '../../runtime/page/page-utilities';
import { type Announcement, announcementDestinationMarkup, announcementScheduledLabel } from './announcement-text';
import type { BoardingNotice } from './notices';

/** A notice with the call made of it laid over. */
export type BoardingCall = BoardingNotice & Announcement;

const SHOW_MS = 240;
const HIDE_MS = 180;
const EASING = 'cubic-bezier(.2,.8,.2,1)';
const IN_PLACE = { opacity: 1, transform: 'translate(-50%, 0)' };
const AWAY = { opacity: 0, transform: 'translate(-50%, 12px)' };

const currentPlace = (panel: HTMLElement): Keyframe => {
  const { opacity, transform } = getComputedStyle(panel);
  return { opacity, transform };
};

export const stageName = ({ spec }: Announcement): string => (spec.stage === 'final' ? '最後登機' : '一般登機');

type AnnouncementPanelOptions = { onFlight(call: BoardingCall): void; onClose(): void };

/** The panel that shows what is being called. The captions of live sound borrow it, and are then left alone. */
export function bindAnnouncementPanel({ onFlight, onClose }: AnnouncementPanelOptions) {
  const panel = document.getElementById('boarding-announcement');
  const title = document.getElementById('announcement-title');
  const text = document.getElementById('announcement-text');
  const queue = document.getElementById('announcement-queue');
  const flight = document.getElementById('announcement-flight') as HTMLButtonElement | null;
  const close = document.getElementById('close-announcement');
  let shownCall: BoardingCall | undefined;
  let motion: Animation | undefined;

  if (close) close.onclick = onClose;
  if (flight) {
    flight.onclick = () => {
      if (shownCall) onFlight(shownCall);
    };
  }
  const isBorrowed = (): boolean => panel?.dataset['povCaption'] !== undefined;

  function move(shown: boolean): void {
    if (!panel) return;
    const wasHidden = panel.hidden;
    const from = wasHidden ? AWAY : currentPlace(panel);
    motion?.cancel();
    motion = undefined;
    panel.inert = !shown;
    if (shown) panel.removeAttribute('aria-hidden');
    else panel.setAttribute('aria-hidden', 'true');
    const still = matchMedia('(prefers-reduced-motion: reduce)').matches || typeof panel.animate !== 'function';
    if (still || (wasHidden && !shown)) {
      panel.hidden = !shown;
      return;
    }
    panel.hidden = false;
    const running = panel.animate([from, shown ? IN_PLACE : AWAY], {
      duration: shown ? SHOW_MS : HIDE_MS,
      easing: EASING,
      fill: shown ? 'none' : 'forwards', // no flash between the last frame and hidden
    });
    motion = running;
    running.onfinish = () => {
      if (motion !== running) return;
      panel.hidden = !shown;
      running.cancel();
      motion = undefined;
    };
  }

  return {
    show(call: BoardingCall): void {
      shownCall = call;
      setText(title, `正在廣播 · ${stageName(call)}`);
      if (flight) {
        const name = `切換至 ${call.spec.code} 航班視角`;
        flight.innerHTML = flightMarkup(call);
        flight.disabled = false;
        flight.title = name;
        flight.setAttribute('aria-label', name);
      }
      setText(text, call.chineseText);
      move(true);
    },
    end(words: string): void {
      if (!isBorrowed()) setText(title, words);
    },
    /** `atOnce` without the motion. */
    hide(atOnce = false): void {
      if (!panel || isBorrowed()) return;
      if (atOnce) panel.hidden = true;
      move(false);
    },
    showQueue(length: number): void {
      if (!isBorrowed()) setText(queue, length > 0 ? `接續播報 ${length} 則` : '');
    },
  };
}

function flightMarkup(call: BoardingCall): string {
  const { spec, airline } = call;
  const badge = tailBadgeMarkup({ code: spec.code, airline: spec.airline });
  const time = escapeHtml(announcementScheduledLabel(call));
  const [label, place] = placeOf(call);
  return `${badge}<span class="announcement-route"><small>${escapeHtml(airline)}</small><strong>${escapeHtml(spec.code)}</strong>${announcementDestinationMarkup(call, spec)}<small>${time}</small></span><span class="announcement-place"><small>${label}</small><strong>${escapeHtml(place)}</strong></span>`;
}

/** At Songshan all wait inside and only the last call names the place; until then the panel shows the gate. */
function placeOf({ spec, gate, displayGate }: BoardingCall): [label: string, place: string] {
  const atLounge = spec.boarding_location_type === 'lounge';
  if (spec.airport !== 'RCSS') return atLounge ? ['候機室', spec.lounge ?? ''] : ['登機門', gate];
  if (spec.stage !== 'final' || spec.route_type !== 'domestic') return ['登機門', displayGate.display];
  return atLounge ? ['候機室', spec.lounge ?? ''] : ['登機門', `${spec.gate} 號`];
}
