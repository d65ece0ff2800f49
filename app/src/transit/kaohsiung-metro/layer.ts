// Not built yet: the Kaohsiung metro in the scene. No stations and no trains appear.
import { createNullMetroLayer } from '../../scene/contracts/providers';
import type { MetroLayer, MetroLayerOptions } from '../kit/metro-layer';

export function createKaohsiungMetroLayer(_options: MetroLayerOptions): MetroLayer {
  return createNullMetroLayer();
}
