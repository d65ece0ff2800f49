import { AIRPORT_FACTS } from '../../airports/facts';
import type { AmbienceController } from '../../audio/ambience/player';
import type { AirportCode, SceneCapabilities, SourceLink } from '../../core/capabilities';
import type { MetroLayer, MetroLayerOptions, MetroProvider } from '../../transit/kit/metro-layer';
import type { AirportSceneData } from './scene-data';

// biome-ignore lint/suspicious/noExplicitAny: the table's own type tells the caller what it gets
type Provider = (...args: any[]) => unknown;

/** The table's own function of that name; throws a sentence for the page when there is none. */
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

/** The metro of a page without one, so that nobody has to ask whether there is any. */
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
  { airport, ready }: Pick<SceneCapabilities, 'airport' | 'ready'>,
  { ambience, livePOV }: SceneAudioFactories,
  data: AirportSceneData,
  { enabled = true, liveEnabled = true }: { enabled?: boolean; liveEnabled?: boolean } = {},
): { terminalAmbience?: ReturnType<SceneAudioFactories['ambience']> | undefined; livePOV?: unknown } {
  if (!enabled) return {};
  return {
    terminalAmbience: AIRPORT_FACTS[airport].hasAmbience ? ambience({ data }) : undefined,
    livePOV: liveEnabled && ready.includes('announcements') ? livePOV({ airport }) : undefined,
  };
}

/** Every source once, in the order of who named it first. */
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
