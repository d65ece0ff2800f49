import type { NextStationView } from '../../../journeys/guidance/next-station';
import { guidanceTripCardMarkup } from '../../../journeys/routes/journey-cards';
import { isRideLeg } from '../../../journeys/transit/identity';
import { pageNow } from '../../../runtime/requests/page-clock';
import { actionRow, alertLine, joinMarkup, statusLine } from '../common';
import { currentLegOf, type MixedTrip, phaseOf } from './trip';

const NEXT_LABELS = {
  approach: '已抵達，繼續',
  waiting: '我已上車，繼續',
  transfer: '已完成轉乘',
  riding: '已下車，繼續',
};

const button = (action: string, label: string, attributes = 'class="button"'): string =>
  `<button type="button" ${attributes} data-mixed-action="${action}">${label}</button>`;

function describeTracking(trip: MixedTrip): string {
  if (trip.consentPending) return '正在確認定位…';
  if (!trip.trackingApproved) return '定位未開啟，可手動繼續。';
  if (trip.gpsStatus === 'weak') return '定位訊號不足，保留目前進度。';
  const isNearAlightingStop = trip.gpsStatus === 'arriving' && isRideLeg(currentLegOf(trip));
  return isNearAlightingStop ? '已接近下車站，正在確認停留狀態。' : '依定位自動更新；可手動修正進度。';
}

function trackingStatusMarkup(trip: MixedTrip, nextStation: NextStationView | null): string {
  const leg = currentLegOf(trip);
  if (trip.overshot) return alertLine(`疑似坐過 ${leg?.to.name || '下車站'}，請確認目前車站並修正乘車狀態。`);
  const isJourneyComplete = leg === undefined;
  const isNextStationShown = nextStation !== null; // the trip card then shows the station in place of this status
  if (isJourneyComplete || isNextStationShown) return '';
  return statusLine(describeTracking(trip));
}

function buttonsMarkup(trip: MixedTrip, nextStation: NextStationView | null): string {
  const phase = phaseOf(trip);
  const previousButton = trip.legIndex > 0 && button('previous', '返回上一步');
  if (phase === 'complete') return actionRow(previousButton, button('end', '完成'));
  const trackingAttributes = `class="button"${trip.consentPending ? ' disabled' : ''}`;
  return actionRow(
    button('next', NEXT_LABELS[phase], 'class="primary"'),
    nextStation && button('correct-station', '修正目前車站'),
    !trip.trackingApproved && button('auto', '啟用定位引導', trackingAttributes),
    previousButton,
    button('end', '結束引導'),
  );
}

export function mixedTripCardMarkup(trip: MixedTrip, nextStation: NextStationView | null): string {
  const { journey, alternativeIndex, legIndex } = trip;
  return joinMarkup(
    '<section class="app-transport-card app-guidance">',
    guidanceTripCardMarkup(journey, alternativeIndex, legIndex, pageNow(), {
      boarding: phaseOf(trip) === 'waiting',
      progress: nextStation,
    }),
    statusLine(trip.dueReminder?.text, 'app-guidance-transfer-notice'),
    statusLine(trip.message),
    trackingStatusMarkup(trip, nextStation),
    buttonsMarkup(trip, nextStation),
    '</section>',
  );
}
