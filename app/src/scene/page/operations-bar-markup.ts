/*
 * Renders the bar of live airport activity and the panel for boarding announcements. One table of
 * three kinds drives the summary, the tabs and the panels, so the ids of a kind share its name as
 * a prefix or middle part. The announcements capability changes icons, texts and audio elements,
 * but not the set of kinds: scripts find the same summary, count and event elements at each
 * airport. The bar starts collapsed with its first tab selected.
 */
import { AIRPORT_PAGES, SCENE_CAPABILITIES } from '../../airports/facts';
import { iconButton, type PageAirport } from '../../runtime/page/markup';
import { ctaIcon } from '../../runtime/page/page-utilities';

/**
 * The position counts: the first entry becomes the selected tab and the visible panel. The kind is
 * built into ids such as "departure-summary", "operation-departure-tab" and "departure-events", so
 * renaming one affects the lookups of all these elements.
 */
const KINDS = [
  { kind: 'departure', label: '即將起飛', iconName: 'departure', waiting: '等待跑道觀測…' },
  { kind: 'arrival', label: '即將降落', iconName: 'arrival', waiting: '等待進場觀測…' },
  { kind: 'boarding', label: '登機廣播', iconName: 'announce', waiting: '等待登機資料…' },
] as const;
/** Icon for the number of aircraft on the ground. Airports without boarding announcements show that number instead. */
const GROUND_ICON = 'parking';

/**
 * The bar and the announcement panel both ask this one question, so their texts and audio elements
 * cannot disagree.
 */
const hasAnnouncements = ({ icao }: PageAirport): boolean => SCENE_CAPABILITIES[icao].ready.includes('announcements');

export function renderOperationsBar(airport: PageAirport): string {
  // Without announcements, only the icon of the boarding entry changes. Its label and its id
  // "boarding-summary" stay the same.
  const summary = KINDS.map(
    ({ kind, label, iconName }) =>
      `<span title="${label}" aria-label="${label}">${ctaIcon(kind === 'boarding' && !hasAnnouncements(airport) ? GROUND_ICON : iconName)}<b id="${kind}-summary">—</b></span>`,
  ).join('');
  // Only the selected tab can be reached with the Tab key: index 0 gets tabindex 0, the others get
  // -1. Whatever changes the selection has to move both attributes.
  const tabs = KINDS.map(
    ({ kind, label }, index) =>
      `<button type="button" id="operation-${kind}-tab" role="tab" data-operation-tab="${kind}" aria-selected="${index === 0}" tabindex="${index === 0 ? 0 : -1}">${label} <span id="${kind}-count">—</span></button>`,
  ).join('');
  // The panels use the same index rule as the tabs, so the panel left visible is the one whose tab
  // is selected.
  const panels = KINDS.map(({ kind, label, waiting }, index) => {
    // The boarding note differs by airport and has an id, so it can be looked up later; the two
    // runway kinds share a fixed note.
    const note =
      kind === 'boarding'
        ? `<small id="boarding-policy">${AIRPORT_PAGES[airport.icao].boardingPolicy}</small>`
        : '<small>跑道觀測／班表</small>';
    // An airport without announcements says so at once, because a waiting text would promise data
    // that its capabilities rule out.
    const text = kind === 'boarding' && !hasAnnouncements(airport) ? '暫不提供登機廣播。' : waiting;
    return `<section data-operation-panel="${kind}" role="tabpanel" aria-labelledby="operation-${kind}-tab"${index === 0 ? '' : ' hidden'}>
          <h3 id="operation-${kind}-heading">${label} ${note}</h3><span data-operation-count="${kind}" class="operation-count">—</span>
          <div id="${kind}-events" class="operation-events" tabindex="0"><p class="operation-empty">${text}</p></div>
        </section>`;
  }).join('');
  // The collapsed class, aria-expanded="false" and the hidden content express the same state and
  // have to be switched together. The navigation inside has a hidden attribute of its own, so
  // expanding the content does not reveal it. Both paging buttons start disabled.
  return `<section id="operations-bar" class="operations-bar glass collapsed" aria-label="機場即時動態">
      <div class="operations-toolbar">
        <strong>機場即時<wbr>動態</strong>
        <div class="operations-summary">${summary}</div>
        <button type="button" id="operations-toggle" class="text-button" aria-expanded="false" aria-controls="operations-content">展開${ctaIcon('up')}</button>
      </div>
      <div id="operations-content" class="operations-content" hidden>
        <div class="operations-navigation" hidden>
          <div class="operations-tabs segmented" role="tablist" aria-label="機場即時動態分類">${tabs}</div>
          ${iconButton('operation-previous', '查看前面的航班', 'left', 'disabled')}${iconButton('operation-next', '查看後面的航班', 'right', 'disabled')}
        </div>
        <div class="operations-panels">${panels}</div>
        <p class="operations-disclaimer">跑道為觀測推估，非航管分配；登機通知為系統提示，非機場現場廣播。<span id="boarding-feed-status">${hasAnnouncements(airport) ? '航班資料連接中' : '暫無班表'}</span></p>
      </div>
    </section>`;
}

/** Renders the panel of the current boarding announcement. Closing it does not stop the sound. */
export const renderBoardingAnnouncement = (airport: PageAirport): string => {
  // Without announcements, the page has no audio elements for them, so a lookup of either id
  // returns null there. With them, preload="none" asks the browser not to fetch sound before it is
  // needed.
  const sounds = hasAnnouncements(airport)
    ? '<audio id="boarding-audio" src="/static/audio/boarding-chime.mp3" preload="none"></audio><audio id="boarding-voice" preload="none"></audio>'
    : '';
  // The closed state is set three times over: hidden, inert and aria-hidden. Opening the panel
  // means clearing all three, since inert alone would keep its buttons from being used. The audio
  // elements stand outside the section, so hiding it leaves them alone.
  return `<section id="boarding-announcement" class="boarding-announcement glass" aria-labelledby="announcement-title" aria-live="polite" aria-hidden="true" inert hidden>
      <header><strong id="announcement-title"></strong>${iconButton('close-announcement', '關閉登機廣播資訊', 'close')}</header>
      <button type="button" id="announcement-flight" class="announcement-flight" disabled></button>
      <p id="announcement-text"></p>
      <small id="announcement-queue"></small>
    </section>${sounds}`;
};
