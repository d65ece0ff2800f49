import type { AirportMrtType } from '../kit/airport-line/report';
import { SERVICE_NAMES } from '../kit/cards/identity';
import type { MetroStation } from '../kit/network-data';

const platform = (text: string, service = '') => `<div class="metro-plan-platform ${service}">${text}</div>`;
const track = (number: number, note: string, service?: AirportMrtType) =>
  `<div class="metro-plan-track"><b class="${service ?? ''}">${number}</b><span>${service ? SERVICE_NAMES[service] : '普通／直達車'}</span><small>${note}</small></div>`;

const COMMUTER_PLATFORM = platform('側式月台 · 普通車 · 右側開門', 'commuter');
const SIDE_PLATFORM = platform('側式月台 · 右側開門');

const PLANS = {
  mixed: {
    title: '一島二側',
    description: '第三航廈兩側普通車月台、中央直達車島式月台，共四股軌道',
    note: '配置示意，非工程比例；A14 尚未開放。',
    rows: [
      COMMUTER_PLATFORM,
      track(1, '← 往老街溪', 'commuter'),
      track(2, '← 終點方向（高鐵桃園）', 'express'),
      platform('島式月台 · 直達車 · 左側開門', 'express'),
      track(3, '往台北 →', 'express'),
      track(4, '往台北 →', 'commuter'),
      COMMUTER_PLATFORM,
    ],
  },
  side: {
    title: '兩座側式',
    description: '第二航廈兩座側式月台，位於軌道外側',
    note: '配置示意，非工程比例。',
    rows: [SIDE_PLATFORM, track(1, '← 往機場／中壢'), track(2, '往台北 →'), SIDE_PLATFORM],
  },
};
const STATIONS_WITH_PLAN = ['A13', 'A14'];

export function platformPlanMarkup({ id, platform_layout }: MetroStation): string {
  if (!STATIONS_WITH_PLAN.includes(id)) return '';
  const { title, description, note, rows } = platform_layout === 'mixed' ? PLANS.mixed : PLANS.side;
  return `<div class="metro-platform-plan" role="group" aria-label="${description}">
  <h3 class="metro-direction">月台配置 · ${title}</h3>${rows.join('')}<small>${note}</small></div>`;
}
