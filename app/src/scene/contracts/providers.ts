import { AIRPORT_FACTS } from '../../airports/facts';
import type { AmbienceController } from '../../audio/ambience/player';
import type { AirportCode, SceneCapabilities, SourceLink } from '../../core/capabilities';
import type { MetroLayer, MetroLayerOptions, MetroProvider } from '../../transit/kit/metro-layer';
import type { AirportSceneData } from './scene-data';

// biome-ignore lint/suspicious/noExplicitAny: providers take any parameters, and the table's type keeps the exact ones
type Provider = (...args: any[]) => unknown;

/**
 * Returns the function that `table` has under `key`. If there is none, throws an error that can be shown to the user.
 */
export function requireProvider<Table extends object>(
  key: string | null,
  table: Table,
  label: string,
): Extract<Table[keyof Table], Provider> {
  const provider = Object.hasOwn(table, String(key)) ? table[key as keyof Table] : undefined;
  if (typeof provider !== 'function') throw new Error(`${label}尚未接入：${key}`);
  return provider as Extract<Table[keyof Table], Provider>;
}

export function selectMetroLayer(
  capabilities: Pick<SceneCapabilities, 'ready' | 'metro_provider'>,
  providers: Partial<Record<NonNullable<SceneCapabilities['metro_provider']>, MetroProvider>>,
  options: MetroLayerOptions,
): ReturnType<MetroProvider> {
  if (!capabilities.ready.includes('metro')) return createNullMetroLayer();
  return requireProvider(capabilities.metro_provider, providers, '捷運模型')(options);
}

/**
 * Creates a metro layer without trains, for airports without a metro. Callers then need not check whether there is one.
 */
export function createNullMetroLayer(): MetroLayer {
  return {
    network: { visible: false, xray: false, render() {} },
    trains: new Map(),
    pickables: [],
    search: () => [],
    entitySources: [],
    update() {},
    updateLabels() {},
  };
}

export type SceneAudioFactories = {
  ambience(options: { data: AirportSceneData }): Promise<AmbienceController | undefined>;
  livePOV(options: { airport: AirportCode }): unknown;
};

export function selectSceneAudio(
  { airport, ready: capabilities }: Pick<SceneCapabilities, 'airport' | 'ready'>,
  factories: SceneAudioFactories,
  data: AirportSceneData,
  { enabled = true, liveEnabled = true }: { enabled?: boolean; liveEnabled?: boolean } = {},
): { terminalAmbience?: ReturnType<SceneAudioFactories['ambience']> | undefined; livePOV?: unknown } {
  if (!enabled) return {};
  const { hasAmbience } = AIRPORT_FACTS[airport];
  const hasLiveAnnouncements = liveEnabled && capabilities.includes('announcements');
  return {
    terminalAmbience: hasAmbience ? factories.ambience({ data }) : undefined,
    livePOV: hasLiveAnnouncements ? factories.livePOV({ airport }) : undefined,
  };
}

/** Lists each source link once, in the order in which they first appear. */
export function mergeSourceLinks(
  data: { sources: readonly SourceLink[] },
  metroData: { sources?: readonly SourceLink[] } | null | undefined,
  capabilities: Pick<SceneCapabilities, 'source_links'>,
  extra: readonly SourceLink[] = [],
): SourceLink[] {
  const byUrl = new Map<string, SourceLink>();
  for (const link of [...data.sources, ...(metroData?.sources ?? []), ...capabilities.source_links, ...extra]) {
    if (!byUrl.has(link.url)) byUrl.set(link.url, link);
  }
  return [...byUrl.values()];
}
