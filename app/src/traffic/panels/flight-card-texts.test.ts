// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { flightCardTexts } from './flight-card-texts';
import { NOON, openFlightPage, testAircraft, testSchedule } from './flight-page.fixture';

type Change = Parameters<typeof testAircraft>[0];
const landing: Change = {
  on_ground: false,
  altitude_m: 90,
  speed_kmh: 250,
  renderState: {
    ground: true,
    inferredArrival: true,
    modelLanding: true,
    runwayControlled: true,
    runwayTransition: true,
    runway: '09/27',
    speed: 120.4,
    time: NOON - 30,
    modelObservedAt: NOON - 50,
    phase: '落地滑跑（模型推估）',
  },
};
const parkedPlan = { standEstimated: true, standRef: '12', gate: null, expires: NOON + 100 } as never;

test.each<[string, Change, object]>([
  [
    'an aircraft that stands is told as it was reported',
    { callsign: undefined, flight_code: undefined, track: 200 },
    {
      code: '航班未辨識',
      identity: '暫無航班識別',
      altitude: '地面',
      speed: '0 km/h',
      track: '200°（最後觀測）',
      gate: '—',
    },
  ],
  [
    'a missing altitude or speed is no zero',
    { on_ground: false, speed_kmh: undefined, flight_code: undefined },
    { identity: '航班未配對', altitude: '—', speed: '—', 'speed-label': '地速' },
  ],
  [
    'on the runway the course names the end, not the order of the points',
    { position: [1000, 5.2, 10], altitude_m: 40, speed_kmh: 150, track: 268 },
    { runway: '27 方向（航跡推估）' },
  ],
  [
    'a modelled landing names the last fix on which it rests',
    landing,
    {
      altitude: '地面（推定）',
      speed: '120 km/h（推定）',
      runway: '09/27（模型路徑）',
      'render-state':
        '畫面：11:59:30 · 落地滑跑（模型推估）；最後有效依據：11:59:10。模型位置與觸地為推估；觀測欄保留接收時間，非實際起降或航管指令。',
    },
  ],
  [
    'an estimated stand is no official gate',
    { schedule_gate: 'A5', arrivalPlan: parkedPlan, renderState: { inferredArrival: true } },
    { gate: 'A5', 'gate-note': '模型停靠點 12（推定，實際機位未確認）' },
  ],
  [
    'notes are added to the sentence, and none ends twice',
    { modelOccluded: true, renderState: { attitudeEstimated: true, groundGuided: true } },
    {
      'render-state':
        '依帶時間的觀測軌跡連續銜接。位置與場景模型重疊，改用定位標記。地面位置沿模型引導線作視覺校正。仰角依機型與起降階段作視覺估算，非實測姿態；落地氣流、輪胎煙與反推為視覺模擬。',
    },
  ],
])('%s', (_case, change, texts) => {
  const aircraft = testAircraft(change);
  expect(flightCardTexts(aircraft, openFlightPage({ aircraft: [aircraft] }))).toMatchObject(texts);
});

test('the card of a lost aircraft shows no simulated values', () => {
  const aircraft = testAircraft({
    on_ground: false,
    altitude_m: 300,
    speed_kmh: 250,
    observed_at: NOON - 80.5,
    renderState: { runwayTransition: true, runway: '09/27', approachHeightCorrected: true, attitudeEstimated: true },
  });
  const texts = flightCardTexts(aircraft, openFlightPage({ aircraft: [aircraft] }));
  expect(texts).toMatchObject({
    runway: '未確認（訊號中斷）',
    speed: '250 km/h（最後觀測）',
    altitude: '300 m（最後觀測）',
    'render-time': '11:58:39',
    'location-kind': '最後位置 · 非即時',
  });
  expect(texts['render-state']).toMatch(/^距最後位置觀測 80 秒/);
});

test('if the schedule has no dates, the card says why it names no flight', () => {
  const aircraft = testAircraft();
  const schedule = testSchedule([], { service_date_verified: false });
  expect(flightCardTexts(aircraft, openFlightPage({ aircraft: [aircraft], schedule })).identity).toBe('日期未提供');
});
