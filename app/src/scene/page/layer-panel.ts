/*
 * Renders the layer panel, with one tab of switches for objects, one for labels, and a choice of
 * scenarios below them. The rows are fixed tables; the airport's capabilities filter them on each
 * call, and the rows that remain go through the shared switch renderer. The attributes of a row
 * are its link to the code that handles the switch, so they matter more than the visible text. The
 * tables are shared by all airports and are never changed.
 */
import { AIRPORT_PAGES, SCENE_CAPABILITIES } from '../../airports/facts';
import type { ReadyTag } from '../../core/capabilities';
import { type PageAirport, panelHeading, renderSwitchRow, type SwitchRow } from '../../runtime/page/markup';

/** A switch in the layer panel. It appears only at airports that have the required capability, if there is one. */
type LayerRow = SwitchRow & { requiredCapability?: ReadyTag };

/**
 * The order here is the order on screen. Rows are identified either by data-layer or by an id of
 * their own, so changing an attribute breaks whatever looks the switch up by it. The national rail
 * row has no required capability: it passes the filter at each airport but carries the hidden
 * flag.
 */
const OBJECT_ROWS: LayerRow[] = [
  { label: '航廈與建築', attributes: 'data-layer="buildings"' },
  { label: '空橋與停機位', attributes: 'data-layer="gates"' },
  { label: '跑道與滑行道', attributes: 'data-layer="airfield"' },
  { label: '道路與周邊', attributes: 'data-layer="roads"' },
  { label: '客運候車區', attributes: 'data-layer="bus"' },
  { label: '航機', attributes: 'data-layer="aircraft"' },
  {
    label: '班表航機與地勤推估',
    attributes: 'id="parking-inferred-toggle"',
    noteMarkup: '<small id="parking-count"></small>',
    requiredCapability: 'ground',
  },
  { label: '捷運', attributes: 'id="metro-visible"', requiredCapability: 'metro' },
  { label: '航廈電車 APM', attributes: 'id="apm-visible"', requiredCapability: 'apm' },
  { label: '臺鐵與高鐵（列車示意）', attributes: 'id="national-rail-visible"', hidden: true },
  { label: '燈光', attributes: 'id="lighting-visible"' },
];

/**
 * Spreading undefined adds nothing, so a row without a requirement lacks the key altogether
 * instead of holding it with the value undefined.
 */
const createLabelRow = (category: string, text: string, requiredCapability?: ReadyTag): LayerRow => ({
  label: text,
  attributes: `data-label-category="${category}"`,
  ...(requiredCapability && { requiredCapability }),
});
/**
 * The categories are case-sensitive keys, as in "TRA" beside "metroStation". Only the metro and
 * APM categories depend on a capability; the others appear at each airport.
 */
const LABEL_ROWS: LayerRow[] = [
  createLabelRow('building', '航廈與建築'),
  createLabelRow('gate', '登機門與停機位'),
  createLabelRow('runway', '跑道'),
  createLabelRow('parking', '停車場'),
  createLabelRow('bus', '客運候車區'),
  createLabelRow('flight', '航機與班表推估'),
  createLabelRow('TRA', '臺鐵車站與班次'),
  createLabelRow('THSR', '高鐵車站與班次'),
  createLabelRow('metroStation', '捷運車站', 'metro'),
  createLabelRow('metroTrain', '捷運列車', 'metro'),
  createLabelRow('apm', '航廈電車 APM', 'apm'),
];

/**
 * "as const" keeps the names as literal types instead of plain strings, which lets them be
 * compared with a typed list of scenarios.
 */
const SCENARIOS = [
  { name: 'planned', text: '完工規劃' },
  { name: 'current', text: '現況' },
] as const;

export function renderLayerPanel({ icao }: PageAirport): string {
  const { ready: capabilities, scenarios } = SCENE_CAPABILITIES[icao];
  // A row without a requirement passes at once. With capabilities ["metro"], the metro row stays
  // while the ground and APM rows drop out. map also hands the index and the array to
  // renderSwitchRow, so an optional second parameter there would receive the index.
  const renderRows = (rows: LayerRow[]) =>
    rows
      .filter(({ requiredCapability: required }) => !required || capabilities.includes(required))
      .map(renderSwitchRow)
      .join('');
  // The buttons follow the order of SCENARIOS, not that of the airport's list. None is marked as
  // active here.
  const choices = SCENARIOS.filter(({ name }) => scenarios.includes(name))
    .map(({ name, text }) => `<button type="button" data-scenario="${name}">${text}</button>`)
    .join('');
  // The object tab starts selected and its panel visible, while the label tab has tabindex -1 and
  // a hidden panel. These attributes describe one state and must change together. The switch for
  // all labels stands outside LABEL_ROWS, so no capability can filter it out.
  return `<section id="layer-panel" class="tool-panel layer-panel glass" aria-label="圖層" hidden>
      ${panelHeading('圖層', 'close-layers')}
      <div class="segmented" role="tablist" aria-label="圖層分類">
        <button type="button" id="layer-objects-tab" role="tab" data-layer-tab="objects" class="active" aria-selected="true" aria-controls="layer-objects">物件</button>
        <button type="button" id="layer-labels-tab" role="tab" data-layer-tab="labels" aria-selected="false" aria-controls="layer-labels" tabindex="-1">標籤</button>
      </div>
      <div id="layer-objects" role="tabpanel" aria-labelledby="layer-objects-tab">${renderRows(OBJECT_ROWS)}</div>
      <div id="layer-labels" role="tabpanel" aria-labelledby="layer-labels-tab" hidden>
        ${renderSwitchRow({ label: '<strong>全部標籤</strong>', attributes: 'id="labels-toggle"' })}${renderRows(LABEL_ROWS)}
      </div>
      <h3 class="panel-caption" id="scenario-caption">${AIRPORT_PAGES[icao].scenarioCaption}</h3>
      <div class="segmented" role="group" aria-labelledby="scenario-caption">${choices}</div>
      <p id="layer-storage-status" class="note" role="status">設定自動儲存於本裝置的此瀏覽器</p>
    </section>`;
}
