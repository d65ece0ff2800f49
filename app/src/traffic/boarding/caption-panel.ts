import { escapeHtml } from '../../core/text';
import { tailBadgeMarkup } from '../../flights/airline-brands';
import { readScheduleRow } from '../../flights/schedule-reader';
import {
  type AnnouncementSpec,
  announcementChineseText,
  announcementDestinationMarkup,
  announcementScheduledLabel,
  announcementStageName,
} from '../../traffic/boarding/announcement-text';
import './caption-panel.css';

/** The text of a boarding call that is heard in the live stream of the airport's sound. */
type PovCaption = {
  id: string;
  /** Key of the flight's entry in the operations bar. */
  key: string;
  spec: AnnouncementSpec;
  /** The flight's schedule row, as the live stream sends it. */
  row?: unknown;
};

const MAX_TEXT_LENGTH = 240;
const CLOSE_CAPTION = '關閉直播廣播資訊，語音繼續';
const CLOSE_NOTICE = '關閉登機廣播資訊';

/**
 * While the live stream of the airport's sound (POV) plays, shows the texts of its boarding calls in the panel that
 * otherwise shows the page's own calls. Closing the panel does not stop the stream.
 */
export function bindPovCaptionPanel({ document = globalThis.document }: { document?: Document } = {}): {
  dispose(): void;
} {
  const findById = <Found extends HTMLElement>(id: string) => document.getElementById(id) as Found;
  const panel = findById('boarding-announcement');
  const closeButton = findById<HTMLButtonElement>('close-announcement');
  const flightButton = findById<HTMLButtonElement>('announcement-flight');
  let currentCaption: PovCaption | undefined;
  let closedCaptionId: string | undefined;
  /**
   * Click handlers of the two buttons for the page's own boarding calls. They are kept here while the panel shows a
   * caption of the live stream.
   */
  let savedCloseHandler: HTMLElement['onclick'] = null;
  let savedFlightHandler: HTMLElement['onclick'] = null;

  const isCaptionShown = (): boolean => 'povCaption' in panel.dataset;

  function setCloseLabel(name: string): void {
    closeButton.title = name;
    closeButton.setAttribute('aria-label', name);
  }

  function setPanelVisible(shown: boolean): void {
    panel.hidden = !shown;
    panel.inert = !shown;
    if (shown) panel.removeAttribute('aria-hidden');
    else panel.setAttribute('aria-hidden', 'true');
  }

  /** Hides the caption. The panel is then free for the page's own boarding calls again. */
  function hideCaption(): void {
    if (!isCaptionShown()) return;
    delete panel.dataset['povCaption'];
    setPanelVisible(false);
    const isStillBoundToCaption = closeButton.onclick === closeCaption;
    if (isStillBoundToCaption) {
      closeButton.onclick = savedCloseHandler;
      flightButton.onclick = savedFlightHandler;
    }
    setCloseLabel(CLOSE_NOTICE);
  }

  function closeCaption(): void {
    closedCaptionId = currentCaption?.id;
    hideCaption();
  }

  function showCaption(caption: PovCaption): void {
    const { id, spec } = caption;
    for (const motion of panel.getAnimations?.() ?? []) motion.cancel();
    if (!isCaptionShown()) {
      savedCloseHandler = closeButton.onclick;
      savedFlightHandler = flightButton.onclick;
    }
    panel.dataset['povCaption'] = id;
    setPanelVisible(true);

    findById('announcement-title').textContent = `正在廣播 · ${announcementStageName(spec)} · POV 直播`;
    updateFlightButton(caption);
    findById('announcement-text').textContent = announcementChineseText(spec);
    findById('announcement-queue').textContent = '';
    closeButton.onclick = closeCaption;
    setCloseLabel(CLOSE_CAPTION);
  }

  /** The button selects the flight by pressing its entry in the operations bar. */
  function updateFlightButton(caption: PovCaption): void {
    const { key, spec } = caption;
    const barEntry = document.querySelector<HTMLElement>(`[data-operation-boarding="${CSS.escape(String(key))}"]`);
    const description = barEntry ? `切換至 ${spec.code} 航班視角` : '直播廣播資訊，航班位置尚未確認';
    flightButton.innerHTML = flightMarkup(caption);
    flightButton.disabled = barEntry === null;
    flightButton.onclick = () => {
      if (barEntry?.isConnected) barEntry.click();
    };
    flightButton.title = description;
    flightButton.setAttribute('aria-label', description);
  }

  function onCaption(event: Event): void {
    const caption = (event as CustomEvent<PovCaption | null>).detail ?? undefined;
    currentCaption = caption;
    const isClosedByUser = caption !== undefined && caption.id === closedCaptionId;
    if (isClosedByUser) return;
    if (caption && canShowCaption(caption.spec, document.body.dataset['airport'])) showCaption(caption);
    else hideCaption();
  }

  document.addEventListener('airport:pov-caption', onCaption);
  return {
    dispose() {
      document.removeEventListener('airport:pov-caption', onCaption);
      hideCaption();
    },
  };
}

const isAtLounge = (spec: AnnouncementSpec) => spec.boarding_location_type === 'lounge';
const boardingLocationOf = (spec: AnnouncementSpec) => (isAtLounge(spec) ? spec.lounge : spec.gate);

/**
 * Whether the caption belongs to this airport and has all texts that the panel shows. Captions come from the live
 * stream, so any field may be missing.
 */
function canShowCaption(spec: AnnouncementSpec | undefined, airport: string | undefined): boolean {
  if (!spec || spec.airport !== airport) return false;
  return [spec.code, spec.airline, spec.destination, boardingLocationOf(spec)].every(
    (text) => typeof text === 'string' && text.length > 0 && text.length <= MAX_TEXT_LENGTH,
  );
}

function flightMarkup({ spec, row: rawRow }: PovCaption): string {
  const row = readScheduleRow(rawRow) ?? {};
  const time = announcementScheduledLabel({ ...row, scheduled_time: spec.scheduled_time ?? '' });
  const place = `<small>${isAtLounge(spec) ? '候機室' : '登機門'}</small><strong>${escapeHtml(boardingLocationOf(spec))}</strong>`;
  return `${tailBadgeMarkup({ code: spec.code, airline: spec.airline })}<span class="announcement-route"><small>${escapeHtml(spec.airline)}</small><strong>${escapeHtml(spec.code)}</strong>${announcementDestinationMarkup(row, spec)}<small>${escapeHtml(time)}</small></span><span class="announcement-place">${place}</span>`;
}
