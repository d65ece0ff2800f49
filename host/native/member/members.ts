/*
 * Gives pages a narrow way to the member service: a few requests are forwarded to the host with
 * the caller's CSRF token, and everything else about accounts happens on the screens that `open`
 * shows.
 */
import type { HostClient } from '../host-client';
import { type NativePlugin, nativeError } from '../plugin';
import type { MemberScreens } from './screens';

/**
 * The anchors make the whole path count: `/state` passes, but `/login` and `/state?x=1` are
 * refused.
 */
const PATHS = /^\/(state|preferences|logout)$/;
const VIEWS = ['account', 'register', 'login'] as const;
export type MemberView = (typeof VIEWS)[number];

/** Creates the plugin for member accounts. Users sign in on native screens, so that web pages never see a password. */
export function createMembersPlugin({ host, screens }: { host: HostClient; screens: MemberScreens }): NativePlugin {
  return {
    name: 'Members',
    methods: {
      async request({ path, method = 'GET', csrf, data }) {
        if (typeof path !== 'string' || !PATHS.test(path)) throw nativeError('不支援的會員操作。', 'UNSUPPORTED');
        const httpMethod = String(method).toUpperCase() as 'GET' | 'POST' | 'PUT';
        // The body is left out for GET, because `fetch` rejects a GET request with one.
        const response = await host.send(`members${path}`, {
          method: httpMethod,
          headers: { 'X-Member-CSRF': String(csrf ?? '') },
          ...(httpMethod === 'GET' ? {} : { body: data ?? {} }),
        });
        return { status: response.status, data: response.data ?? {} };
      },
      open({ view }) {
        // This check is what makes the cast to `MemberView` below valid.
        if (!(VIEWS as readonly unknown[]).includes(view))
          throw nativeError(`No member page "${view}"`, 'INVALID_ARGUMENT');
        return screens.open(view as MemberView);
      },
    },
  };
}
