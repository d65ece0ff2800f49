/*
 * Checks that everyday station names and a full street address lead the search to the expected
 * place.
 */
import { expect, test } from 'vitest';
import { createPlaceSearch } from './place-search';

test.each([
  ['台中車站', '臺中站 臺鐵 · 臺中市'],
  ['臺中火車站', '臺中站 臺鐵 · 臺中市'],
  ['高鐵左營站', '左營站 高鐵 · 1070 · 高雄市'],
  ['台北車站', '台北車站 桃園捷運 · A1 · 臺北市'],
  ['台北市大安區和平東路一段 129 號', '臺北市 行政區'],
])('finds %s by its common name', (query, station) => {
  // Passes wherever the place is among the results, so their order is not checked.
  expect(createPlaceSearch()(query).map(({ name, address }) => `${name} ${address}`)).toContain(station);
});
