import { Vector3 } from 'three';
import { escapeHtml } from '../../core/text';
import type { SceneFeature } from '../contracts/scene-data';
import { featureDisplayName } from '../contracts/scene-model';
import type { SceneContext } from '../start/scene-context';

type Label = { markup: string; type: string; heightM: number };

const MAIN_BUILDINGS = ['T1', 'T2', 'T3', 'T3N', 'T3S', 'TOWER', 'MFB'];
const SONGSHAN_BUILDINGS = [...MAIN_BUILDINGS, 'P1', 'P2', 'P3', 'P6', 'CAA'];
const KAOHSIUNG_KINDS = new Set(['terminal', 'concourse', 'tower']);
/** Terminals first, so that they keep their room on a full screen. */
const TAICHUNG_KINDS = ['terminal', 'place', 'facility', 'tower'];
/** Shorter, or better known, than the building's id. */
const CODES: Partial<Record<string, string>> = {
  T3N: 'D11–18',
  T3S: 'S01–08',
  TOWER: 'ATC',
  MFB: 'HQ',
  'FACILITY-526614961': 'ATC',
};
const TAICHUNG_TERMINALS: Partial<Record<string, string>> = { 'RCMQ-DOM': '國內線航廈' };
const NUMBERED_CAR_PARK = /^[1-4]號停車場$/;

const ABOVE_ROOF_M = 20;
const GATE_M = { bus: 3.5, bridge: 18 };

/** The names of buildings, gates, runways, car parks and bus stops. */
export function addFeatureLabels(context: SceneContext): void {
  const { data, featureIndex, taichung, capabilities, selection } = context;
  const add = ({ id, center: [x, z] }: SceneFeature, { markup, type, heightM }: Label) =>
    selection.addMapLabel(id, markup, type, new Vector3(x, heightM, z));

  const airbase = capabilities.scene_builder === 'songshan' ? featureIndex.get('AIRBASE') : undefined;
  if (airbase) add(airbase, { markup: escapeHtml(airbase.name), type: 'building', heightM: 30 });
  for (const id of labelledBuildings(context)) {
    const feature = featureIndex.get(id);
    if (feature) add(feature, taichung ? taichungLabel(feature) : buildingLabel(context, feature));
  }
  for (const labelOf of [runwayLabel, busStopLabel, standLabel, carParkLabel]) {
    for (const feature of data.features) {
      const label = labelOf(feature);
      if (label) add(feature, label);
    }
  }
}

function labelledBuildings({ data, taichung, capabilities }: SceneContext): string[] {
  const idsOf = (features: SceneFeature[]) => features.map(({ id }) => id);
  if (taichung) {
    const rank = ({ kind }: SceneFeature) => Math.min(TAICHUNG_KINDS.indexOf(kind), 2);
    const labelled = data.features.filter(
      ({ kind, label_visible: visible }) => visible !== false && TAICHUNG_KINDS.includes(kind),
    );
    return idsOf(labelled.sort((a, b) => rank(a) - rank(b)));
  }
  if (capabilities.scene_builder === 'kaohsiung') {
    return idsOf(data.features.filter(({ kind }) => KAOHSIUNG_KINDS.has(kind)));
  }
  return capabilities.scene_builder === 'songshan' ? SONGSHAN_BUILDINGS : MAIN_BUILDINGS;
}

function taichungLabel(feature: SceneFeature): Label {
  const { id, kind, name, ref, label_name, label_category, label_height, focus_height, height = 0 } = feature;
  const text =
    kind === 'place' ? (label_name ?? name) : kind === 'terminal' ? (TAICHUNG_TERMINALS[id] ?? '國際線航廈') : ref;
  return {
    markup: escapeHtml(text),
    type: label_category ?? 'building',
    heightM: label_height ?? (focus_height ?? height) + ABOVE_ROOF_M,
  };
}

function buildingLabel({ model }: SceneContext, feature: SceneFeature): Label {
  const { id, kind, status, height = 0, base_height = 0 } = feature;
  const name = id === 'MFB' ? '桃機公司總部' : featureDisplayName(model, feature).replace('登機', '');
  const planned = status === 'planned' ? '<i class="planned"></i>' : '';
  return {
    markup: `<b>${escapeHtml(CODES[id] ?? id)}</b>${escapeHtml(name)}${planned}`,
    type: kind === 'parking' ? 'parking' : 'building',
    heightM: height + base_height + ABOVE_ROOF_M,
  };
}

const runwayLabel = ({ kind, name }: SceneFeature): Label | undefined =>
  kind === 'runway' ? { markup: escapeHtml(name), type: 'runway', heightM: 8 } : undefined;

const busStopLabel = ({ kind, ref, name, label_height }: SceneFeature): Label | undefined =>
  kind === 'bus'
    ? { markup: `<b>${escapeHtml(ref)}</b>${escapeHtml(name)}`, type: 'bus', heightM: label_height ?? 10 }
    : undefined;

function standLabel({ kind, ref, boarding_type }: SceneFeature): Label | undefined {
  if (kind !== 'gate' && kind !== 'stand') return undefined;
  const byBus = boarding_type === 'bus';
  const text = kind === 'stand' ? `機位 ${ref}` : byBus ? `${ref} · 接駁` : ref;
  return { markup: escapeHtml(text), type: 'gate', heightM: byBus ? GATE_M.bus : GATE_M.bridge };
}

const carParkLabel = ({ kind, name = '', height = 0 }: SceneFeature): Label | undefined =>
  kind === 'parking' && NUMBERED_CAR_PARK.test(name)
    ? { markup: `<b>P</b>${escapeHtml(name)}`, type: 'parking', heightM: height + 12 }
    : undefined;
