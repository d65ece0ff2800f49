// Not built yet: Taichung's bus guide. The page has no bus button.
export type TransportGuideData = {
  stops: { id: string; name: string; note: string; coordinate: { latitude: number; longitude: number } }[];
  stop_source: { url: string };
};
export type TransportGuide = { panel: HTMLElement; button: HTMLElement; open(stopId: string): void };

export type TransportGuideOptions = {
  tools: HTMLElement | null;
  data: TransportGuideData;
  onFocus(id: string): void;
  fetcher?: typeof fetch;
};

export function bindTransportGuide(_options: TransportGuideOptions): TransportGuide | undefined {
  return undefined;
}
