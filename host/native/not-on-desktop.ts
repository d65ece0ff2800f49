import { createPluginEvents, nativeError, type StandIn } from './stand-in';

/** What the desktop does not offer. Pages can register listeners, and every call says that nothing is there. */
const UNAVAILABLE: Readonly<Record<string, { methods: readonly string[]; message: string }>> = {
  NativeTransportMap: {
    methods: ['positionTransportMap', 'headingTransportMap', 'closeTransportPage'],
    message: '桌面版沒有原生地圖。',
  },
};

export function createUnavailablePlugins(): StandIn[] {
  return Object.entries(UNAVAILABLE).map(([name, { methods, message }]) => {
    const refuse = () => {
      throw nativeError(message);
    };
    return {
      name,
      events: createPluginEvents(),
      methods: {
        ...Object.fromEntries(methods.map((method) => [method, refuse])),
        // the page then draws its own map
        ...(name === 'NativeTransportMap' ? { renderTransportPage: () => ({ presented: false }) } : {}),
      },
    };
  });
}
