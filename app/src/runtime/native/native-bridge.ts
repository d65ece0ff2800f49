import {
  Capacitor,
  CapacitorHttp,
  registerPlugin as registerWithBridge,
  SystemBars,
  SystemBarsStyle,
  SystemBarType,
} from '@capacitor/core';

// This is the only module that imports the native bridge's library. Tests mock this module, and a change of library
// would affect no other file.

export type ListenerHandle = { remove(): Promise<void> };

/** A plugin that sends events. `Events` maps each event's name to its payload. */
export type PluginEvents<Events extends Record<string, unknown>> = {
  addListener<Name extends keyof Events & string>(
    name: Name,
    listener: (event: Events[Name]) => void,
  ): Promise<ListenerHandle>;
};

const plugins = new Map<string, unknown>();

/**
 * Returns the native plugin of that name. Never return a plugin from an async function or pass it to Promise.resolve():
 * it has every member, even `then`, so `await` would treat it as a promise that never settles.
 */
export function registerPlugin<Plugin extends object>(name: string): Plugin {
  if (!plugins.has(name)) plugins.set(name, registerWithBridge<Plugin>(name));
  return plugins.get(name) as Plugin;
}

export const isNativePlatform = (): boolean => Capacitor.isNativePlatform();
/** Returns "android", "ios" or "web". */
export const nativePlatform = (): string => Capacitor.getPlatform();
export const isPluginAvailable = (name: string): boolean => Capacitor.isPluginAvailable(name);

/** Converts a native file: or content: URI into a URL that the page can load. */
export const convertFileSrc = (uri: string): string => Capacitor.convertFileSrc(uri);

export type NativeHttpRequest = {
  url: string;
  method?: string;
  headers?: Record<string, string>;
  /** JSON body of the request. */
  data?: unknown;
  connectTimeout: number;
  readTimeout: number;
  responseType: 'json' | 'arraybuffer';
  disableRedirects: true;
};

/** `data` is the parsed JSON body, or base64 text for the response type "arraybuffer". */
export type NativeHttpResult = { status: number; data: unknown; headers: Record<string, string> };

export type NativeHttp = Record<'get' | 'post' | 'request', (request: NativeHttpRequest) => Promise<NativeHttpResult>>;

export const nativeHttp = CapacitorHttp as unknown as NativeHttp; // already registered by @capacitor/core

export type NativeAppInfo = { name: string; version: string; build: string };

/**
 * The native app. Sends events when it goes to the background or returns and when Back is pressed, and has the app's
 * version.
 */
export const nativeApp = registerPlugin<
  PluginEvents<{ appStateChange: { isActive: boolean }; backButton: { canGoBack: boolean } }> & {
    getInfo(): Promise<NativeAppInfo>;
  }
>('App');

export type ShareRequest = { title: string; dialogTitle: string; url: string; text?: string; files?: string[] };

/** The system's share sheet. If the user closes it, `share` rejects with a message that has "cancel" or "dismiss". */
export const nativeShare = registerPlugin<{ share(request: ShareRequest): Promise<unknown> }>('Share');

const nativeDialog = registerPlugin<{ confirm(question: { message: string }): Promise<{ value: boolean }> }>('Dialog');

/** Asks a yes-or-no question in a native dialog, or with window.confirm() if the shell has no such dialog. */
export const confirmWithUser = async (message: string): Promise<boolean> =>
  isPluginAvailable('Dialog') ? (await nativeDialog.confirm({ message })).value : window.confirm(message);

/** A dark background needs light icons on the bar, and a light one dark icons. */
export type BarBackground = 'dark' | 'light';

const BAR_TYPES = { status: SystemBarType.StatusBar, navigation: SystemBarType.NavigationBar };

/** Makes the icons of a system bar readable on the given background. */
export async function setSystemBarStyle(bar: keyof typeof BAR_TYPES, background: BarBackground): Promise<void> {
  await SystemBars.setStyle({
    bar: BAR_TYPES[bar],
    style: background === 'dark' ? SystemBarsStyle.Dark : SystemBarsStyle.Light,
  });
}
