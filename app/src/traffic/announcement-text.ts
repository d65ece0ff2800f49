// Not built yet: no announcement can be spoken.
import type { ScheduleRow } from '../flights/schedule-payload';
import { escapeHtml } from '../flights/text';

/** What the voice service needs to speak one boarding call. */
export type AnnouncementSpec = {
  airport: string;
  code: string;
  airline: string;
  destination: string;
  gate: string;
  stage: 'final' | 'boarding';
  airline_en?: string;
  destination_en?: string;
  boarding_location_type?: 'lounge' | 'gate';
  lounge?: string;
  lounge_en?: string;
  scheduled_time?: string;
  route_type?: string;
  announcement_version?: string;
  scheduled?: string;
};

/** The Chinese sentence, or an empty text when the call is incomplete. */
export function announcementChineseText(_spec: AnnouncementSpec): string {
  return '';
}

export function announcementDestinationMarkup(row: ScheduleRow, spec: Partial<AnnouncementSpec>): string {
  const place = row.route_place?.city || spec.destination || '目的地未提供';
  return `<span class="route-place"><span class="route-direction">前往</span>${escapeHtml(place)}</span>`;
}
