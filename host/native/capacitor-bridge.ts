import { type Listener, type NativePlugin, nativeError, type Options } from './plugin';

/** Describes a plugin to the page. `rtype` says by which function of the bridge the page calls a method. */
type Header = { name: string; methods: { name: string; rtype: 'promise' | 'callback' }[] };

/** The methods of all plugins that have events. The bridge provides them. */
const LISTENER_METHODS: Header['methods'] = [
  { name: 'addListener', rtype: 'callback' },
  { name: 'removeListener', rtype: 'promise' },
];

/** Type of `window.Capacitor`, which on phones exists before any module of the page runs. */
type NativeBridge = {
  PluginHeaders: Header[];
  nativePromise(plugin: string, method: string, options?: unknown): Promise<unknown>;
  nativeCallback(plugin: string, method: string, options: unknown, callback: Listener): Promise<string>;
  convertFileSrc(uri: string): string;
};

const notImplemented = (name: string) => nativeError(`"${name}" is not implemented on this device`, 'UNIMPLEMENTED');

function createHeader({ name, methods, events }: NativePlugin): Header {
  const ownMethods = Object.keys(methods).map((method) => ({ name: method, rtype: 'promise' as const }));
  return { name, methods: events ? [...ownMethods, ...LISTENER_METHODS] : ownMethods };
}

export function createNativeBridge(
  plugins: readonly NativePlugin[],
  convertFileSrc: (uri: string) => string,
): NativeBridge {
  function findPlugin(pluginName: string): NativePlugin {
    const plugin = plugins.find(({ name }) => name === pluginName);
    if (!plugin) throw notImplemented(pluginName);
    return plugin;
  }

  return {
    PluginHeaders: plugins.map(createHeader),

    async nativePromise(pluginName, method, options) {
      const { methods, events } = findPlugin(pluginName);
      const copiedOptions = copyOptions(options);
      if (method === 'removeListener') return events?.remove(String(copiedOptions['callbackId']));
      if (!Object.hasOwn(methods, method)) throw notImplemented(`${pluginName}.${method}()`);
      return methods[method]!(copiedOptions);
    },

    async nativeCallback(pluginName, method, options, callback) {
      const { events } = findPlugin(pluginName);
      const { eventName } = copyOptions(options);
      if (method !== 'addListener' || !events || typeof eventName !== 'string')
        throw notImplemented(`${pluginName}.${method}()`);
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
