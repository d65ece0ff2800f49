import { expect, test } from 'vitest';
import { isValidJourneyRequest, parseRetryAfter } from './request-rules';

const REQUEST = {
  schema_version: 2,
  request_id: 'a.b:c-1',
  airport: 'RCTP',
  origin: { latitude: 25.03, longitude: 121.56, source: 'current_location' },
  destination: { latitude: 25.08, longitude: 121.23, kind: 'airport_terminal', id: 'RCTP:T1' },
  departure_time: '2026-03-09T10:00:00+08:00',
};

test.each<[string, unknown]>([
  ['nothing', undefined],
  ['a list', []],
  ['more than 8 KiB', { ...REQUEST, note: '桃'.repeat(2700) }],
  ['another schema', { ...REQUEST, schema_version: 1 }],
  ['an id with a blank', { ...REQUEST, request_id: 'a b' }],
  ['another airport', { ...REQUEST, airport: 'RJTT' }],
  ['an origin abroad', { ...REQUEST, origin: { ...REQUEST.origin, latitude: 35 } }],
  ['an origin in text', { ...REQUEST, origin: { ...REQUEST.origin, latitude: '25' } }],
  ['an unknown origin source', { ...REQUEST, origin: { ...REQUEST.origin, source: 'guess' } }],
  ['another airport’s terminal', { ...REQUEST, destination: { ...REQUEST.destination, id: 'RCSS:1' } }],
  ['a time without a zone', { ...REQUEST, departure_time: '2026-03-09T10:00:00' }],
  ['a time that is none', { ...REQUEST, departure_time: 'soon+08:00' }],
])('refuses a journey request with %s', (_name, request) => {
  expect(isValidJourneyRequest(REQUEST)).toBe(true);
  expect(isValidJourneyRequest(request)).toBe(false);
});

test.each([
  ['5', 5],
  [' 3600 ', 900],
  ['Mon, 09 Mar 2026 02:00:10 GMT', 10],
  ['Mon, 09 Mar 2026 01:00:00 GMT', 0],
  ['later', 0],
  ['', 0],
  [undefined, 0],
  [7, 0],
])('reads Retry-After %j as %i s', (value, seconds) => {
  expect(parseRetryAfter(value, Date.parse('2026-03-09T02:00:00.5Z'))).toBe(seconds);
});
