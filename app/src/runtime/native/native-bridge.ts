import {
  Capacitor,
  CapacitorHttp,
  registerPlugin as registerWithBridge,
  SystemBars,
  SystemBarsStyle,
  SystemBarType,
} from '@capacitor/core';

/**
 * The pages' only door to the native shell. Everything native goes through this module, so that
 * tests replace one module and no other file knows which bridge it is.
 */

export type ListenerHandle = { remove(): Promise<void> };

/** A plugin that reports events: each name with what its listener receives. */
export type PluginEvents<Events extends Record<string, unknown>> = {
  addListener<Name extends keyof Events & string>(
    name: Name,
    listener: (event: Events[Name]) => void,
  ): Promise<ListenerHandle>;
};

const plugins = new Map<string, unknown>();

/**
 * The native plugin of that name. Never return one from an async function or pass one to
 * Promise.resolve: it answers every member, `then` too, and the await would hang.
 */
export function registerPlugin<Plugin extends object>(name: string): Plugin {
  if (!plugins.has(name)) plugins.set(name, registerWithBridge<Plugin>(name));
  return plugins.get(name) as Plugin;
}

export const isNativePlatform = (): boolean => Capacitor.isNativePlatform();
/** "android", "ios" or "web". */
export const nativePlatform = (): string => Capacitor.getPlatform();
export const isPluginAvailable = (name: string): boolean => Capacitor.isPluginAvailable(name);

/** Turns a native file or content address into one that the page can fetch or show. */
export const convertFileSrc = (uri: string): string => Capacitor.convertFileSrc(uri);

export type NativeHttpRequest = {
  url: string;
  method?: string;
  headers?: Record<string, string>;
  /** Sent as the JSON body. */
  data?: unknown;
  connectTimeout: number;
  readTimeout: number;
  responseType: 'json' | 'arraybuffer';
  disableRedirects: true;
};

/** `data` is the parsed JSON body, or the body as base64 text when "arraybuffer" was asked for. */
export type NativeHttpResult = { status: number; data: unknown; headers: Record<string, string> };

export type NativeHttp = Record<'get' | 'post' | 'request', (request: NativeHttpRequest) => Promise<NativeHttpResult>>;

export const nativeHttp = CapacitorHttp as unknown as NativeHttp; // the core has registered it already

export type NativeAppInfo = { name: string; version: string; build: string };

/** App state, the back button and the app's own version. */
export const nativeApp = registerPlugin<
  PluginEvents<{ appStateChange: { isActive: boolean }; backButton: { canGoBack: boolean } }> & {
    getInfo(): Promise<NativeAppInfo>;
  }
>('App');

export type ShareRequest = { title: string; dialogTitle: string; url: string; text?: string; files?: string[] };

/** The system's share sheet. It rejects when the user backs out; the message then says "cancel" or "dismiss". */
export const nativeShare = registerPlugin<{ share(request: ShareRequest): Promise<unknown> }>('Share');

const nativeDialog = registerPlugin<{ confirm(question: { message: string }): Promise<{ value: boolean }> }>('Dialog');

/** A question to answer with yes or no, in the shell's own dialog, or in the browser's where the shell has none. */
export const confirmWithUser = async (message: string): Promise<boolean> =>
  isPluginAvailable('Dialog') ? (await nativeDialog.confirm({ message })).value : window.confirm(message);

export type SystemBarStyle = 'dark' | 'light';

const BAR_TYPES = { status: SystemBarType.StatusBar, navigation: SystemBarType.NavigationBar };

/** "dark" is for a dark background: the bar's own icons are then light. */
export async function setSystemBarStyle(bar: keyof typeof BAR_TYPES, style: SystemBarStyle): Promise<void> {
  await SystemBars.setStyle({
    bar: BAR_TYPES[bar],
    style: style === 'dark' ? SystemBarsStyle.Dark : SystemBarsStyle.Light,
  });
}
