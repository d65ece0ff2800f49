// Not built yet: the bridges themselves and the paint of the stands; every gate has its selectable group.
import { Group } from 'three';
import type { TaoyuanSite } from './build-operations';

export function buildJetBridges(_site: TaoyuanSite): void {}

export function buildGateGroups({ data, groups, features, selectables, planned }: TaoyuanSite): void {
  for (const gate of data.features) {
    if (gate.kind !== 'gate') continue;
    const group = new Group();
    group.name = gate.name ?? gate.id;
    group.userData.featureId = gate.id;
    groups.gates.add(group);
    features.set(gate.id, group);
    selectables.push(group);
    if (gate.status === 'planned') planned.push(group);
  }
}
