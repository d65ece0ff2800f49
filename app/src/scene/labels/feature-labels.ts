/*
 * Turns the features of an airport into map labels, in two passes. The first follows the airport
 * definition, which chooses the buildings and their order and may override parts of a label. The
 * second offers the features to one small function per kind, which returns undefined for those it
 * does not label. Both passes end in `addLabel`, which places the label above the centre of its
 * feature. Text from the data is escaped where the markup is built, since labels are inserted as
 * HTML.
 */
import { Vector3 } from 'three';
import { escapeHtml } from '../../core/text';
import type { FeatureLabel } from '../contracts/airport';
import type { SceneFeature } from '../contracts/scene-data';
import { featureDisplayName } from '../contracts/scene-model';
import type { SceneContext } from '../start/scene-context';

/** Codes that labels show instead of the ids of these buildings, because they are shorter or better known. */
const LABEL_CODES: Partial<Record<string, string>> = {
  T3N: 'D11–18',
  T3S: 'S01–08',
  TOWER: 'ATC',
  MFB: 'HQ',
  'FACILITY-526614961': 'ATC',
};
/** Names that labels show instead of the feature's own. */
const LABEL_NAMES: Partial<Record<string, string>> = { MFB: '桃機公司總部' };
/**
 * Anchored at both ends, so that "臨時1號停車場" does not match, and neither does number 5.
 */
const NUMBERED_CAR_PARK = /^[1-4]號停車場$/;

const HEIGHT_ABOVE_ROOF_M = 20;
/**
 * `bridge` is also the height for stands and for gates without a boarding type.
 */
const GATE_HEIGHT_M = { bus: 3.5, bridge: 18 };

/** Adds labels for buildings, gates, runways, car parks and bus stops. */
export function addFeatureLabels(context: SceneContext): void {
  const { data, featureIndex, airportDefinition, selection } = context;
  // The second number of `center` is the scene's z, as y points up and takes the height.
  const addLabel = ({ id, center: [x, z] }: SceneFeature, { markup, type, heightM }: FeatureLabel) =>
    selection.addMapLabel(id, markup, type, new Vector3(x, heightM, z));

  const { labelledBuildings, customLabel } = airportDefinition.labels;
  for (const id of labelledBuildings(data.features)) {
    const feature = featureIndex.get(id);
    // Spread last, so that the fields of a custom label replace the general ones and those it
    // omits remain. Ids without a feature are skipped.
    if (feature) addLabel(feature, { ...buildingLabel(context, feature), ...customLabel?.(feature) });
  }
  // Kinds form the outer loop, so all runways are added before the first bus stop, whatever the
  // order of the data.
  for (const createLabel of [runwayLabel, busStopLabel, standLabel, carParkLabel]) {
    for (const feature of data.features) {
      const label = createLabel(feature);
      if (label) addLabel(feature, label);
    }
  }
}

function buildingLabel({ model }: SceneContext, feature: SceneFeature): FeatureLabel {
  // Missing heights count as 0. A `label_height` is final, whereas `focus_height`, or else height
  // plus base, gets 20 m on top: 24 + 0 becomes 44.
  const { id, kind, status, label_category, label_height, focus_height, height = 0, base_height = 0 } = feature;
  // "北登機廊廳" (northern boarding concourse) becomes the shorter "北廊廳"
  const name = LABEL_NAMES[id] ?? featureDisplayName(model, feature).replace('登機', '');
  const planned = status === 'planned' ? '<i class="planned"></i>' : '';
  return {
    markup: `<b>${escapeHtml(LABEL_CODES[id] ?? id)}</b>${escapeHtml(name)}${planned}`,
    type: label_category ?? (kind === 'parking' ? 'parking' : 'building'),
    heightM: label_height ?? (focus_height ?? height + base_height) + HEIGHT_ABOVE_ROOF_M,
  };
}

const runwayLabel = ({ kind, name }: SceneFeature): FeatureLabel | undefined =>
  kind === 'runway' ? { markup: escapeHtml(name), type: 'runway', heightM: 8 } : undefined;

const busStopLabel = ({ kind, ref, name, label_height }: SceneFeature): FeatureLabel | undefined =>
  kind === 'bus'
    ? { markup: `<b>${escapeHtml(ref)}</b>${escapeHtml(name)}`, type: 'bus', heightM: label_height ?? 10 }
    : undefined;

function standLabel({ kind, ref, boarding_type }: SceneFeature): FeatureLabel | undefined {
  if (kind !== 'gate' && kind !== 'stand') return undefined;
  // Also applies to stands, where it lowers the label but leaves its text unchanged.
  const isBusGate = boarding_type === 'bus';
  const gateText = isBusGate ? `${ref} · 接駁` : ref;
  const text = kind === 'stand' ? `機位 ${ref}` : gateText;
  return { markup: escapeHtml(text), type: 'gate', heightM: isBusGate ? GATE_HEIGHT_M.bus : GATE_HEIGHT_M.bridge };
}

/**
 * A missing name becomes an empty string, which fails the pattern, so the car park gets no label.
 */
const carParkLabel = ({ kind, name = '', height = 0 }: SceneFeature): FeatureLabel | undefined =>
  kind === 'parking' && NUMBERED_CAR_PARK.test(name)
    ? { markup: `<b>P</b>${escapeHtml(name)}`, type: 'parking', heightM: height + 12 }
    : undefined;
