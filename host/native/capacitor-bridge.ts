import { type Listener, type NativePlugin, nativeError, type Options } from './plugin';

type Header = { name: string; methods: { name: string; rtype: 'promise' | 'callback' }[] };

/** Type of `window.Capacitor`, which on phones exists before any module of the page runs. */
type NativeBridge = {
  PluginHeaders: Header[];
  nativePromise(plugin: string, method: string, options?: unknown): Promise<unknown>;
  nativeCallback(plugin: string, method: string, options: unknown, callback: Listener): Promise<string>;
  convertFileSrc(uri: string): string;
};

export function createNativeBridge(
  nativePlugins: readonly NativePlugin[],
  convertFileSrc: (uri: string) => string,
): NativeBridge {
  const byName = new Map(nativePlugins.map((found) => [found.name, found]));

  function findPlugin(plugin: string): NativePlugin {
    const found = byName.get(plugin);
    if (!found) throw nativeError(`"${plugin}" is not implemented on this device`, 'UNIMPLEMENTED');
    return found;
  }

  return {
    PluginHeaders: nativePlugins.map(({ name, methods, events }) => ({
      name,
      methods: [
        ...Object.keys(methods).map((method) => ({ name: method, rtype: 'promise' as const })),
        ...(events
          ? [
              { name: 'addListener', rtype: 'callback' as const },
              { name: 'removeListener', rtype: 'promise' as const },
            ]
          : []),
      ],
    })),

    async nativePromise(plugin, method, options) {
      const { methods, events } = findPlugin(plugin);
      const copiedOptions = copyOptions(options);
      if (method === 'removeListener') return events?.remove(String(copiedOptions['callbackId']));
      if (!Object.hasOwn(methods, method))
        throw nativeError(`"${plugin}.${method}()" is not implemented on this device`, 'UNIMPLEMENTED');
      return methods[method]!(copiedOptions);
    },

    async nativeCallback(plugin, method, options, callback) {
      const { events } = findPlugin(plugin);
      const { eventName } = copyOptions(options);
      if (method !== 'addListener' || !events || typeof eventName !== 'string')
        throw nativeError(`"${plugin}.${method}()" is not implemented on this device`, 'UNIMPLEMENTED');
      return events.add(eventName, callback);
    },

    convertFileSrc,
  };
}

/**
 * Copies a call's options as JSON, as a real native bridge does. If the page changes its object later, the copy stays
 * the same.
 */
function copyOptions(options: unknown): Options {
  const copy: unknown = options === undefined ? {} : JSON.parse(JSON.stringify(options) ?? 'null');
  if (typeof copy !== 'object' || copy === null || Array.isArray(copy))
    throw nativeError('A native call takes one record of options', 'INVALID_ARGUMENT');
  return copy as Options;
}
