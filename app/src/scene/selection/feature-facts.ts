/*
 * Turns a feature into the label and value rows of its card. `featureFacts` settles which height
 * counts, lets the first matching rule build the rows, then appends rows that depend on the
 * height's status or on the airport. Missing values become a dash or a fallback text, so a row is
 * not dropped for lack of data.
 */
import { AIRPORT_FACTS } from '../../airports/facts';
import type { AirportCode } from '../../core/capabilities';
import type { SceneFeature } from '../contracts/scene-data';
import type { VisualDescription } from '../contracts/scene-model';

export type Fact = readonly [label: string, value: string];
export type FactSource = {
  airport: AirportCode;
  /** All features of the airport, for finding the gates that belong to a stand. */
  features: Iterable<SceneFeature>;
  modelDescription: VisualDescription | undefined;
};

type FactContext = FactSource & { feature: SceneFeature; height: number | undefined };
type FactRule = { applies(feature: SceneFeature): unknown; facts(context: FactContext): Fact[] };

const UNKNOWN = '—';
const isKind = (kind: string) => (feature: SceneFeature) => feature.kind === kind;
/**
 * Rounds to two decimals, and `Number` then drops trailing zeros: 45.50 becomes "45.5 m", 3660
 * becomes "3,660 m".
 */
const formatMetres = (value: number | undefined) =>
  value === undefined ? UNKNOWN : `${Number(value.toFixed(2)).toLocaleString('zh-TW')} m`;
const formatEstimate = (value: number | undefined) => (value === undefined ? UNKNOWN : `約 ${formatMetres(value)}`);

const BOARDING_TEXTS: Partial<Record<string, string>> = {
  bus: '接駁車至遠端機坪',
  unconfirmed: '一樓登機位置，配位未確認',
};
const PARKING_TEXTS: Partial<Record<string, string>> = { 'multi-storey': '立體停車場', covered: '停車棚' };

/** The rows of a feature's card, by kind of feature. The first rule that applies to the feature is used. */
const RULES: readonly FactRule[] = [
  {
    applies: isKind('stand'),
    facts: ({ feature, features }) => [
      ['實體停機位', feature.ref ?? UNKNOWN],
      ['AIP 最大機型', feature.max_aircraft ?? UNKNOWN],
      ['候機室空間評估', listGatesOfStand(feature, features) || '未提供固定對應'],
    ],
  },
  {
    applies: isKind('gate'),
    facts: ({ feature: { terminal, ref, floor, boarding_type } }) => [
      ['所屬航廈', terminal ?? UNKNOWN],
      ['登機門編號', ref ?? UNKNOWN],
      [floor ? `樓層 ${floor}F · 登機方式` : '登機方式', BOARDING_TEXTS[boarding_type ?? ''] ?? '空橋登機'],
    ],
  },
  {
    applies: isKind('parking'),
    // An annex wins over `type`, which is then not looked at.
    facts: ({ feature: { annex, type } }) => [
      ['停車場類型', annex ? '航廈附屬建築＋平面車位' : (PARKING_TEXTS[type ?? ''] ?? '平面停車場')],
      ['車位資訊', '非即時車位'],
    ],
  },
  {
    applies: isKind('construction'),
    facts: () => [
      ['場區類型', '施工區'],
      ['範圍資訊', '範圍示意'],
    ],
  },
  {
    // Has to stay before the rule for roads: a road with `road_context` would otherwise get the
    // rows of that rule.
    applies: ({ road_context }) => road_context,
    facts: () => [
      ['道路範圍', '中航路一段・八個來源路段'],
      ['場景用途', '道路與航廈銜接外觀'],
    ],
  },
  {
    applies: isKind('road'),
    facts: ({ height }) => [
      ['橋面最高處', formatEstimate(height)],
      ['通往樓層', '國際出境 3F'],
    ],
  },
  {
    applies: isKind('river'),
    facts: () => [
      ['地景類型', '河岸與水域'],
      ['水位資訊', '非即時水位'],
    ],
  },
  {
    applies: isKind('runway'),
    facts: ({ feature: { length, width } }) => [
      ['跑道長度', formatMetres(length)],
      ['跑道寬度', formatMetres(width)],
    ],
  },
  {
    // Matches everything, so it must stay last. It also guarantees that the search in
    // `featureFacts` finds a rule.
    applies: () => true,
    // Height is counted from the feature's base: 12 on a base of 3 gives "約 15 m". The check for
    // undefined keeps the sum from becoming NaN.
    facts: ({ feature, height }) => [
      ['重建高度', formatEstimate(height === undefined ? undefined : height + (feature.base_height ?? 0))],
      ['模型範圍', '建築外觀'],
    ],
  },
];

/** Returns the rows of a feature's card. Estimated heights are marked as estimates. */
export function featureFacts(feature: SceneFeature, source: FactSource): Fact[] {
  const { airport, modelDescription } = source;
  const { height: mappedHeight } = feature;
  // The model's height goes first, even when it is 0; a missing, negative or non-finite one gives
  // way to the feature's own.
  const height = isHeight(modelDescription?.height) ? modelDescription.height : mappedHeight;
  const rule = RULES.find(({ applies }) => applies(feature))!;
  // Each rule builds a new array, so the rows pushed below do not pile up between calls.
  const facts = rule.facts({ ...source, feature, height });
  if ((modelDescription?.height_status ?? feature.height_status) === 'visual-estimate') {
    facts.push(['高度依據', '模型估計']);
    // The rule for parking has no height row, so an estimated one is added here, from the
    // feature's own height.
    if (feature.kind === 'parking') facts.push(['重建高度', formatEstimate(mappedHeight)]);
  }
  if (feature.kind === 'runway') facts.push(...(AIRPORT_FACTS[airport].runwayFacts ?? []));
  return facts;
}

/**
 * `Number.isFinite` does not convert, so a numeric string such as "12" is refused as well.
 */
const isHeight = (value: unknown): value is number => Number.isFinite(value) && (value as number) >= 0;

/** Returns the names of the gates whose passengers can board at a stand. */
function listGatesOfStand({ ref: stand = '' }: SceneFeature, features: Iterable<SceneFeature>): string {
  const gateNames: string[] = [];
  for (const { kind, ref: gate, candidate_stands } of features) {
    if (kind === 'gate' && candidate_stands?.includes(stand)) gateNames.push(`登機門 ${gate}`);
  }
  // Without a matching gate this is an empty string, which the rule for stands replaces by its own
  // text.
  return gateNames.join('、');
}
