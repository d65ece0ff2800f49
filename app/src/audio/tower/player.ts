// Not built yet: the tower's live sound in its detail card. The card has no such section.
import type { AirportCode } from '../../core/capabilities';
import type { SceneFeature } from '../../scene/contracts/scene-data';
import type { PreparedTowerPlayer } from './preparation';

export type TowerPlayer = { activate(): void; refresh(): void; dispose(): void; readonly state: unknown };

export function createATCLivePlayer(_options: {
  airport: AirportCode;
  feature: SceneFeature;
  prepared: PreparedTowerPlayer | undefined;
  audioOnly: boolean;
  isFollowing(): boolean;
  onRestore(): void;
  onStopFollow(): void;
}): TowerPlayer | undefined {
  return undefined;
}

export const atcSectionMarkup = (_airport: AirportCode, _feature: SceneFeature): string => '';
