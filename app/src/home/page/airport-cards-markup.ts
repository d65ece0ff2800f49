/*
 * Renders the carousel of airport cards and the dialog that lists the airports without a 3D page.
 * Available airports become links, which work without scripts, and upcoming ones become buttons
 * that name the dialog in `aria-controls`. The cards follow the order of the airport table,
 * available ones first. Names and codes go into the markup unescaped, so the table must not
 * contain markup characters.
 */
import { ctaIcon } from '../../runtime/page/page-utilities';
import { AVAILABLE_AIRPORTS, SOON, UPCOMING_AIRPORTS } from './airport-table';

const captionMarkup = (iata: string, name: string, action: string) =>
  `<span class="airport-card-code">${iata}</span><strong>${name}</strong><span class="airport-card-action">${action}</span>`;

function availableAirportCardMarkup({ icao, iata, name }: (typeof AVAILABLE_AIRPORTS)[number], index: number): string {
  // `map` passes the index, so the first airport in the table starts as the current card.
  const isCurrent = index === 0;
  const className = isCurrent ? 'airport-card is-current' : 'airport-card';
  const currentAttribute = isCurrent ? ' aria-current="true"' : '';
  // The paths stand in data attributes, so the markup alone loads neither photo. For RCTP the day
  // photo is "/static/home-airports/RCTP-day.png".
  const photo = `/static/home-airports/${icao}`;
  const photoAttributes = `data-photo-day="${photo}-day.png" data-photo-night="${photo}-night.png"`;
  const caption = captionMarkup(iata, name, `進入機場${ctaIcon('forward')}`);
  return `<a class="${className}" href="/?airport=${icao}" data-card-airport="${icao}" data-home-airport="${icao}" ${photoAttributes}${currentAttribute}>${caption}</a>`;
}

const upcomingAirportCardMarkup = ({ icao, iata, name }: (typeof UPCOMING_AIRPORTS)[number]): string =>
  `<button type="button" class="airport-card airport-card-upcoming" data-card-airport="${icao}" data-upcoming-card aria-haspopup="dialog" aria-controls="upcoming-dialog" aria-label="${name} ${iata} · ${SOON}">${captionMarkup(iata, name, SOON)}</button>`;

export const renderAirportCards =
  (): string => `<nav id="airport-carousel" class="airport-carousel" aria-label="滑動選擇機場">
        <div id="airport-card-track" class="airport-card-track" aria-label="機場卡片">
          ${[...AVAILABLE_AIRPORTS.map(availableAirportCardMarkup), ...UPCOMING_AIRPORTS.map(upcomingAirportCardMarkup)].join('\n          ')}
        </div>
      </nav>`;

/**
 * The id must match `aria-controls` on the upcoming cards. The number in the note follows the
 * length of the list, now 13.
 */
export const renderUpcomingDialog =
  (): string => `<dialog id="upcoming-dialog" class="page-dialog upcoming-dialog" aria-labelledby="upcoming-title">
      <header class="dialog-heading"><h2 id="upcoming-title">更多機場，敬請期待</h2><button type="button" id="close-upcoming" class="small-icon" aria-label="關閉機場清單">${ctaIcon('close')}</button></header>
      <div class="dialog-body">
        <p class="note">以下 ${UPCOMING_AIRPORTS.length} 座機場尚未開放，場景建置中。</p>
        <ul class="upcoming-grid">
          ${UPCOMING_AIRPORTS.map(({ name, iata }) => `<li><strong>${name}</strong><span>${iata}</span></li>`).join('\n          ')}
        </ul>
        <a class="button" href="/contribute">一起完善機場 ↗</a>
      </div>
    </dialog>`;
