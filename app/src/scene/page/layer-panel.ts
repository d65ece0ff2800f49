import type { AirportCode, ScenarioName } from '../../core/capabilities';
import { type CheckRow, checkRow, type PageAirport, panelHeading } from '../../runtime/page/markup';

type AirportRow = CheckRow & { only?: readonly AirportCode[] };
const LIVE_AIRPORTS = ['RCTP', 'RCSS', 'RCKH'] as const;

const OBJECT_ROWS: AirportRow[] = [
  { label: '航廈與建築', attributes: 'data-layer="buildings"' },
  { label: '空橋與停機位', attributes: 'data-layer="gates"' },
  { label: '跑道與滑行道', attributes: 'data-layer="airfield"' },
  { label: '道路與周邊', attributes: 'data-layer="roads"' },
  { label: '客運候車區', attributes: 'data-layer="bus"' },
  { label: '航機', attributes: 'data-layer="aircraft"' },
  {
    label: '班表航機與地勤推估',
    attributes: 'id="parking-inferred-toggle"',
    note: '<small id="parking-count"></small>',
    only: LIVE_AIRPORTS,
  },
  { label: '捷運', attributes: 'id="metro-visible"', only: LIVE_AIRPORTS },
  { label: '航廈電車 APM', attributes: 'id="apm-visible"', only: ['RCTP'] },
  { label: '臺鐵與高鐵（列車示意）', attributes: 'id="national-rail-visible"', hidden: true },
  { label: '燈光', attributes: 'id="lighting-visible"' },
];

const label = (category: string, text: string, only?: readonly AirportCode[]): AirportRow => ({
  label: text,
  attributes: `data-label-category="${category}"`,
  ...(only ? { only } : {}),
});
const LABEL_ROWS: AirportRow[] = [
  label('building', '航廈與建築'),
  label('gate', '登機門與停機位'),
  label('runway', '跑道'),
  label('parking', '停車場'),
  label('bus', '客運候車區'),
  label('flight', '航機與班表推估'),
  label('TRA', '臺鐵車站與班次'),
  label('THSR', '高鐵車站與班次'),
  label('metroStation', '捷運車站', LIVE_AIRPORTS),
  label('metroTrain', '捷運列車', LIVE_AIRPORTS),
  label('apm', '航廈電車 APM', ['RCTP']),
];

type ScenarioChoice = { caption: string; scenarios: ScenarioName[] };
const SCENARIOS: Record<AirportCode, ScenarioChoice> = {
  RCTP: { caption: '第三航廈顯示方式', scenarios: ['planned', 'current'] },
  RCSS: { caption: '機場與城市規劃', scenarios: ['planned', 'current'] },
  RCKH: { caption: '場景顯示方式', scenarios: ['current'] },
  RCMQ: { caption: '場景顯示方式', scenarios: ['current'] },
};
const SCENARIO_LABELS: Record<ScenarioName, string> = { planned: '完工規劃', current: '現況' };

export function renderLayerPanel({ icao }: PageAirport): string {
  const rows = (list: AirportRow[]) =>
    list
      .filter(({ only }) => !only || only.includes(icao))
      .map(checkRow)
      .join('');
  const { caption, scenarios } = SCENARIOS[icao];
  const choices = scenarios
    .map((name) => `<button type="button" data-scenario="${name}">${SCENARIO_LABELS[name]}</button>`)
    .join('');
  return `<section id="layer-panel" class="tool-panel layer-panel glass" aria-label="圖層" hidden>
      ${panelHeading('圖層', 'close-layers')}
      <div class="segmented" role="tablist" aria-label="圖層分類">
        <button type="button" id="layer-objects-tab" role="tab" data-layer-tab="objects" class="active" aria-selected="true" aria-controls="layer-objects">物件</button>
        <button type="button" id="layer-labels-tab" role="tab" data-layer-tab="labels" aria-selected="false" aria-controls="layer-labels" tabindex="-1">標籤</button>
      </div>
      <div id="layer-objects" role="tabpanel" aria-labelledby="layer-objects-tab">${rows(OBJECT_ROWS)}</div>
      <div id="layer-labels" role="tabpanel" aria-labelledby="layer-labels-tab" hidden>
        ${checkRow({ label: '<strong>全部標籤</strong>', attributes: 'id="labels-toggle"' })}${rows(LABEL_ROWS)}
      </div>
      <h3 class="panel-caption" id="scenario-caption">${caption}</h3>
      <div class="segmented" role="group" aria-labelledby="scenario-caption">${choices}</div>
      <p id="layer-storage-status" class="note" role="status">設定自動儲存於本裝置的此瀏覽器</p>
    </section>`;
}
