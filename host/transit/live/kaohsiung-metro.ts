import { codeOf } from '../../../data/rail/network';
import { departuresAt, destinationOf } from '../../../data/rail/timetable/timetable';
import { DEMONSTRATION } from '../../world/responses/labels';
import { clockTextAt, dateAt, HOUR, MINUTE } from '../../world/taipei';
import { timetableNote } from './notes';

const STATIONS = ['R3', 'R4', 'R4A'];
const TRAINS_SHOWN = 2;

/**
 * Returns the response to /api/metro for Kaohsiung: the departure displays of the three stations around the airport,
 * with a column for each direction.
 */
export function createKaohsiungMetroResponse(now: number) {
  return {
    airport: 'RCKH',
    mode: 'station-page-snapshot',
    server_time: now,
    message: `${DEMONSTRATION.trains}：${timetableNote()}`,
    stations: STATIONS.map((station) => ({
      station,
      status: 'page-snapshot',
      fetched_at: now,
      page_time: `${dateAt(now)} ${clockTextAt(now)}`,
      displays: displaysAt(station, now),
    })),
  };
}

/** Returns the next trains at a station: for each direction, as many as its display has rows. */
function displaysAt(station: string, now: number) {
  const departures = departuresAt(`KRTC:${station}`, now, now + HOUR);
  return [0, 1].flatMap((direction) =>
    departures
      .filter(({ trip }) => trip.direction === direction)
      .slice(0, TRAINS_SHOWN)
      .map(({ trip, arrival }, index) => ({
        station,
        destination_code: codeOf(destinationOf(trip)),
        slot: index + 1,
        source_column: direction + 1,
        display_text: arrival <= now ? '列車到站' : `${Math.ceil((arrival - now) / MINUTE)} 分鐘`,
      })),
  );
}
