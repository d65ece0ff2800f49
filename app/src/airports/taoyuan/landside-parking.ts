// Not built yet: land cover, car parks and coach bays.
import type { TaoyuanSite } from './build-operations';

export type LandsideOptions = Pick<
  TaoyuanSite,
  'data' | 'groups' | 'features' | 'selectables' | 'polygon' | 'box' | 'batchBox'
> & {
  /** The terminal's own model draws the building in car park 4. */
  terminalOwnsP4: boolean;
};

export function buildLandside(_options: LandsideOptions): void {}
