// Not built yet: the Airport MRT in the scene. No stations and no trains appear.
import { createNullMetroLayer } from '../../scene/contracts/providers';
import type { MetroLayer, MetroLayerOptions } from '../kit/metro-layer';

export function createTaoyuanMetroLayer(_options: MetroLayerOptions): MetroLayer {
  return createNullMetroLayer();
}
