// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { wrapToolPanelBody } from '../../scene/panels/tool-panels';
import { find, openAirportPage, settle, textOf } from '../page.fixture';
import { bindTransportGuide } from './taichung-guide';

/**
 * The smallest guide that passes the check, with seven groups. Bay 7 covers each kind of route:
 * one with a known destination, one whose note contains the separator, and one without details.
 * The connections alternate between two places, so repeated names have to be merged.
 */
const guide = {
  airport: 'RCMQ',
  display_only: true,
  eta_enabled: false,
  source: { page_updated: '2026-01-02', retrieved_at: '2026-03-04T05:06:07Z' },
  stops: [{ id: 'RCMQ-BUS-ROAD', name: '<i>路邊', services: [{ stop_id: '67', route: '500', destination: '清水' }] }],
  groups: [
    {
      rows: [
        ['1', '302'],
        ['2', ''],
        ['3', ''],
        ['7', '500、9(僅下車、不載客)、128'],
      ],
    },
    ...Array.from({ length: 6 }, (_, i) => ({ title: '往', rows: [[`地點${i % 2}`, '500(區間)', '']] })),
  ],
};

test('an incomplete guide is rejected and requested again; the roadside stop then opens its own bay', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  vi.spyOn(document.head, 'append').mockImplementation(() => {}); // its style sheet
  openAirportPage('RCMQ');
  wrapToolPanelBody(find('#metro-panel'));
  // The first answer has six groups instead of seven and is therefore rejected. The second is
  // complete.
  const files = [{ ...guide, groups: guide.groups.slice(1) }, guide];
  // Requests for arrivals get an empty object, so that they don't use up one of the two guide
  // files.
  const fetcher = async (url: unknown) => Response.json(String(url).includes('/api/bus') ? {} : files.shift());
  const { button, open } = bindTransportGuide({ tools: find('.scene-tools'), onFocus() {}, fetcher });
  button.click();
  await settle();
  expect(textOf('.transport-content')).toBe('乘車資訊暫時無法讀取，請稍後再試。');

  // The panel is already open after the click, so this must load again without closing it.
  open('RCMQ-BUS-ROAD');
  await settle();
  expect(textOf('#metro-panel')).not.toContain('路線全景'); // belongs to the metro panel
  const rows = [...document.querySelectorAll('[data-guide-platform]:not([hidden]) article')];
  expect(rows.map(({ textContent }) => textContent)).toEqual([
    '500往 清水地點0／地點1路線資訊',
    '9僅下車、不載客—路線資訊',
    '128詳見官方路線資訊—路線資訊',
  ]);
  // The name's "<i>" has to appear as text, which shows that it was escaped.
  expect([textOf('[data-guide-bay].active'), textOf('[data-guide-stop] span')]).toEqual([
    '中航路7',
    '<i>路邊中航路往北・7號站位',
  ]);
});
