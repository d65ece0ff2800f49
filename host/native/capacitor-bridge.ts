import { isRecord } from '../../app/src/core/readers';
import { type Listener, type NativePlugin, nativeError, type Options } from './plugin';

/**
 * Describes a plugin to the page. `rtype` says by which function of the bridge the page calls a method: `nativePromise`
 * or `nativeCallback`.
 */
type PluginHeader = { name: string; methods: { name: string; rtype: 'promise' | 'callback' }[] };

/** Every plugin with events also has these two methods. The bridge implements them, not the plugin. */
const LISTENER_METHODS: PluginHeader['methods'] = [
  { name: 'addListener', rtype: 'callback' },
  { name: 'removeListener', rtype: 'promise' },
];

/** Type of `window.Capacitor`, which on phones exists before any module of the page runs. */
type NativeBridge = {
  PluginHeaders: PluginHeader[];
  nativePromise(plugin: string, method: string, options?: unknown): Promise<unknown>;
  nativeCallback(plugin: string, method: string, options: unknown, callback: Listener): Promise<string>;
  convertFileSrc(uri: string): string;
};

const notImplemented = (name: string) => nativeError(`"${name}" is not implemented on this device`, 'UNIMPLEMENTED');

function createPluginHeader({ name, methods, events }: NativePlugin): PluginHeader {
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
    PluginHeaders: plugins.map(createPluginHeader),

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
function copyOptions(options: unknown = {}): Options {
  if (!isRecord(options)) throw nativeError('The options of a native call must be an object', 'INVALID_ARGUMENT');
  return JSON.parse(JSON.stringify(options));
}
