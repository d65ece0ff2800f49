import { afterEach, expect, test, vi } from 'vitest';
import {
  type AnnouncementRow,
  announcementChineseText,
  announcementScheduledLabel,
  buildAnnouncement,
  flightNumberDigits,
  isAnnouncementEligible,
} from './announcement-text';

afterEach(() => void vi.useRealTimers());

const names = { airline_en: 'Airline', destination_en: 'City' };
const taoyuan: AnnouncementRow = {
  ...names,
  airport: 'RCTP',
  code: 'NH824',
  airline: '全日空',
  other_name: '東京（成田）',
  gate: 'B9',
  stage: 'thirty',
};
const kaohsiung: AnnouncementRow = {
  ...taoyuan,
  airport: 'RCKH',
  code: 'CI0100',
  airline: '中華航空公司',
  scheduled: '2026-12-25T23:05:00Z',
};
const songshan: AnnouncementRow = {
  ...names,
  airport: 'RCSS',
  code: 'JL098',
  airline: '日本航空',
  other_name: '羽田',
  gate: '4',
  stage: 'boarding',
  route_type: 'international',
  scheduled: '2026-12-26T14:20:00',
};
const domestic: AnnouncementRow = {
  ...songshan,
  code: 'AE-1257',
  airline: '華信航空',
  other_name: '金門',
  route_type: 'domestic',
  stage: 'final',
};

test.each<[sentence: string, row: AnnouncementRow]>([
  ['搭乘ANA 全日本空輸824班機往東京（成田）旅客，請由B9號門登機。', taoyuan],
  [
    '最後登機廣播，搭乘中華航空公司0100班機往東京（成田）旅客，請立刻由D5號門登機。',
    { ...taoyuan, stage: 'ten', airline: '中華航空', code: 'CI-0100', gate: 'D5' },
  ],
  ['搭乘台灣虎航201班機往東京（成田）旅客，請由B9號門登機。', { ...taoyuan, airline: '台灣虎航', code: 'IT201' }],
  ['搭乘長榮航空公司198班機往東京（成田）旅客，請由B9號門登機。', { ...taoyuan, airline: '長榮航空', code: 'BR198' }],
  [
    '搭乘ANA 全日本空輸824班機往東京（成田）旅客，請由遠東候機室登機。',
    { ...taoyuan, boarding_location_type: 'lounge', lounge: '遠東', lounge_en: 'east lounge' },
  ],
  ['搭乘中華航空公司0100班機，7點05分往東京（成田）旅客，請由B9號門登機。', kaohsiung],
  ['搭乘日本航空JL098班機，14點20分往東京（羽田）旅客，請至內候機室登機。', songshan],
  ['搭乘日本航空JL098班機，14點20分往東京（羽田）旅客，請至內候機室登機。', { ...songshan, stage: 'final' }],
  [
    '搭乘日本航空JL098班機，原訂14點20分，延至20點05分往東京（羽田）旅客，請至內候機室登機。',
    { ...songshan, estimated: '2026-12-26T20:05:00' },
  ],
  ['搭乘華信航空AE1257班機，14點20分往金門旅客，請至第 03 號門登機。', { ...domestic, gate: '０３' }],
  ['搭乘華信航空AE1257班機，14點20分往金門旅客，請至內候機室登機。', { ...domestic, gate_status: 'changed' }],
  ['搭乘華信航空AE1257班機，14點20分往金門旅客，請至內候機室登機。', { ...domestic, gate: '0' }],
  ['搭乘華信航空AE1257班機，14點20分往金門旅客，請至內候機室登機。', { ...domestic, stage: 'thirty' }],
])('%s', (sentence, row) => {
  expect(isAnnouncementEligible(row)).toBe(true);
  expect(buildAnnouncement(row).chineseText).toBe(sentence);
});

test('the request for Songshan has all fields that its voices need', () => {
  const { spec } = buildAnnouncement({ ...songshan, route_type: 'cross-strait' as never });
  expect(JSON.parse(JSON.stringify(spec))).toEqual({
    airport: 'RCSS',
    code: 'JL098',
    airline: '日本航空',
    airline_en: 'Airline',
    destination: '東京（羽田）',
    destination_en: 'Tokyo (Haneda)',
    gate: '',
    boarding_location_type: 'lounge',
    lounge: '內候機室',
    lounge_en: 'waiting area',
    stage: 'boarding',
    route_type: 'international',
    scheduled_time: '14:20',
    scheduled: '2026-12-26T14:20:00',
    announcement_version: 'songshan-pa-v2',
  });
  expect(buildAnnouncement({ ...domestic, route_type: undefined, terminal: 'T2' }).spec).toMatchObject({
    route_type: 'domestic',
    gate: '4',
  });
});

test('announcement data of the server have priority over the row, except for the stage', () => {
  const announcement_spec = { ...names, airport: 'RCTP', code: 'NH824', airline: '全日空', gate: 'C1', stage: 'final' };
  const row = { ...taoyuan, announcement_spec: { ...announcement_spec, destination: '大阪' } };
  expect(isAnnouncementEligible(row)).toBe(true);
  expect(buildAnnouncement(row)).toMatchObject({
    spec: { destination: '大阪', gate: 'C1', stage: 'boarding' },
    displayGate: { value: 'B9' },
  });
});

test.each<[why: string, row: AnnouncementRow]>([
  ['cargo', { ...taoyuan, is_cargo: true }],
  ['not to be called', { ...taoyuan, boarding_eligible: false }],
  ['an unknown operator', { ...taoyuan, operator_status: 'unresolved' }],
  ['no English airline', { ...taoyuan, airline_en: '' }],
  ['no gate', { ...taoyuan, gate: undefined }],
  ['a lounge without English name', { ...taoyuan, boarding_location_type: 'lounge', lounge: '遠東' }],
  ['five digits', { ...taoyuan, code: 'NH12345' }],
  ['four letters', { ...taoyuan, code: 'ABCD12' }],
  ['Kaohsiung without a time', { ...kaohsiung, scheduled: undefined }],
  ['Kaohsiung at 24:10', { ...kaohsiung, scheduled_time: '24:10' }],
  ['Songshan at no readable time', { ...songshan, scheduled: 'soon' }],
  ['Songshan without a route type', { ...songshan, route_type: undefined }],
])('not announced: %s', (_why, row) => {
  expect(isAnnouncementEligible(row)).toBe(false);
});

test('texts and fields of a call', () => {
  expect(['CI-0100', 'B78751', '5J310A', 'CAL12', '824', 'ci100', 'ABCD12', '12345'].map(flightNumberDigits)).toEqual(
    ['0100', '8751', '310', '12', '824', '', '', ''], // only capitals are codes
  );
  expect(announcementChineseText({ ...buildAnnouncement(taoyuan).spec, destination: '長'.repeat(241) })).toBe('');
});

test('a call states the scheduled time, and the expected one of a delayed flight', () => {
  vi.useFakeTimers({ toFake: ['Date'], now: Date.parse('2026-12-26T12:00:00+08:00') });
  const late = { ...kaohsiung, estimated: '2026-12-27T01:05:00+08:00' };
  expect([kaohsiung, late, { scheduled_time: '09:10' }, { scheduled: 'soon' }].map(announcementScheduledLabel)).toEqual(
    ['表訂 07:05', '表訂 07:05，預計 12/27 01:05', '表訂 09:10', '表訂時間未提供'],
  );
});
