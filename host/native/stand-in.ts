/** What a page passes to a native call, as the bridge carries it: a plain JSON record. */
export type Options = Readonly<Record<string, unknown>>;

export type Listener = (event: unknown) => void;
export type PluginEvents = ReturnType<typeof createPluginEvents>;

/** A native plugin as the desktop has it. The bridge adds the calls that register and remove listeners. */
export type StandIn = {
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

/** A failure as pages get it from the native side: a message to show and a code to tell cases apart. */
export function nativeError(message: string, code = 'UNAVAILABLE', cause?: unknown): Error & { code: string } {
  return Object.assign(new Error(message, { cause }), { code });
}
