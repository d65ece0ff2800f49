import { codeOf, shortNameOf } from '../../../data/rail/network';
import { OPERATOR_PAGES } from '../../../data/rail/operator-pages';
import { taipeiSceneStations } from '../../../data/rail/scene/taipei-lines';
import { destinationOf, type Run, runsBetween } from '../../../data/rail/timetable/timetable';
import { DEMONSTRATION } from '../../world/responses/labels';
import { directionLetter } from './airport-mrt';
import { timetableNote } from './notes';

const WENHU_LINE = 'BR'; // the codes of its stations begin with these letters, too
// A train's position stays valid for this long after its arrival at the next station. By then, the page has received
// new data, which it requests every 30 s.
const PAST_NEXT_POLL_S = 50;

/**
 * Returns the response to /api/metro for Songshan: for each train in the scene, the last station that it has reached,
 * and the ride to the next one.
 */
export function createTaipeiMetroResponse(now: number) {
  const isInScene = (stationCode: string) =>
    stationCode.startsWith(WENHU_LINE) || taipeiSceneStations().has(stationCode);
  const trains = runsBetween('TRTC', now)
    .map((run) => describeTrain(run, now))
    .filter((train) => train !== null)
    .filter(({ station, next_station }) => isInScene(station) || isInScene(next_station));
  return {
    status: 'timetable_estimated',
    server_time: now,
    observed_at: now,
    fetched_at: now,
    source_url: OPERATOR_PAGES.TRTC,
    timing_source: OPERATOR_PAGES.TRTC,
    timing_note: `${DEMONSTRATION.trains}：${timetableNote()}。文湖線沒有公布時刻表，班次依班距與首末班車估計。`,
    estimates: trains.filter(({ line }) => line === WENHU_LINE),
    regional_estimates: trains.filter(({ line }) => line !== WENHU_LINE),
  };
}

function describeTrain({ id, midnight, trip }: Run, now: number) {
  const stopIndex = trip.stops.findLastIndex(({ arrival }) => midnight + arrival <= now);
  const stop = trip.stops[stopIndex];
  const next = trip.stops[stopIndex + 1];
  if (!next) return null; // the train has reached its last station
  return {
    id,
    line: trip.line,
    direction: directionLetter(trip),
    destination: shortNameOf(destinationOf(trip)),
    station: codeOf(stop.station),
    station_name: shortNameOf(stop.station),
    next_station: codeOf(next.station),
    next_station_name: shortNameOf(next.station),
    observed_at: midnight + stop.arrival,
    stop_seconds: stop.departure - stop.arrival,
    run_seconds: next.arrival - stop.departure,
    estimated_arrival_at: midnight + next.arrival,
    expires_at: midnight + next.arrival + PAST_NEXT_POLL_S,
  };
}
