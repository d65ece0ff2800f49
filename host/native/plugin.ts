/** Options of a native call: a plain JSON object. */
export type Options = Readonly<Record<string, unknown>>;

export type Listener = (event: unknown) => void;
export type PluginEvents = ReturnType<typeof createPluginEvents>;

/**
 * A simulated native plugin. The methods that add and remove event listeners are not listed here: the bridge adds them.
 */
export type NativePlugin = {
  name: string;
  methods: Readonly<Record<string, (options: Options) => unknown>>;
  events?: PluginEvents;
};

export function createPluginEvents() {
  const listeners = new Map<string, { event: string; listener: Listener }>();
  let lastId = 0;
  return {
    add(event: string, listener: Listener): string {
      const id = String(++lastId);
      listeners.set(id, { event, listener });
      return id;
    },
    remove(id: string): void {
      listeners.delete(id);
    },
    has: (event: string) => [...listeners.values()].some((entry) => entry.event === event),
    emit(event: string, data: unknown): void {
      for (const entry of [...listeners.values()]) if (entry.event === event) entry.listener(data);
    },
  };
}

/** Creates an error in the form in which native plugins report errors: with a message for the user and a code. */
export function nativeError(message: string, code = 'UNAVAILABLE', cause?: unknown): Error & { code: string } {
  return Object.assign(new Error(message, { cause }), { code });
}
