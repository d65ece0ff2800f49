// Not built yet: getting the tower's live sound ready while the scene loads.
import type { AirportCode } from '../../core/capabilities';

export type PreparedTowerPlayer = { root: HTMLElement; ready: Promise<void>; dispose(): void };

export type TowerPreparationSession = {
  /** Handed on to the player of the tower's detail card. */
  readonly prepared: PreparedTowerPlayer | undefined;
  readonly enabled: boolean;
  dispose(): void;
};

export function createATCPreparationSession(_options: {
  airport: AirportCode;
  onReset(): void;
}): TowerPreparationSession | undefined {
  return undefined;
}

/** Keeps the page's other controls still until the tower's player is ready. */
export async function waitForATCPreparation(_prepared: PreparedTowerPlayer): Promise<void> {}

export function bindATCPreparationSwitch(_options: { document?: Document } = {}): { dispose(): void } | undefined {
  return undefined;
}
