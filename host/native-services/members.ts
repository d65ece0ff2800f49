import { join } from 'node:path';
import type { HostAnswer, HostRequest, HostRouter } from '../server/router';
import { createMemberAccounts } from './member-accounts';
import { Refusal, recordOf } from './refusal';

const COOKIE = 'host_member';

/** Mounts the device's member service. The session id is in a cookie that scripts cannot read. */
export function mount(router: HostRouter): void {
  const accounts = createMemberAccounts({ folder: join(router.folders.state, 'members') });

  const sessionId = ({ headers }: HostRequest) =>
    (headers['cookie'] ?? '')
      .split(';')
      .map((pair) => pair.trim().split('='))
      .find(([name]) => name === COOKIE)?.[1];

  const signedWith = (id: string): HostAnswer => ({
    status: 200,
    json: accounts.stateOf(id),
    headers: { 'Set-Cookie': `${COOKIE}=${id}; Path=/__host/members; HttpOnly; SameSite=Strict; Max-Age=15552000` },
  });

  /** Sends refusals in the form that the pages' member client reads: `message`, and a code in `error`. */
  const handle = (work: (request: HostRequest) => Promise<HostAnswer>) => async (request: HostRequest) => {
    try {
      return await work(request);
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      return { status: error.status, json: { message: error.message, error: error.code } };
    }
  };

  const changing = (work: (request: HostRequest, id: string) => Promise<HostAnswer>) =>
    handle((request) => {
      const id = sessionId(request);
      accounts.checkToken(id, request.headers['x-member-csrf']);
      return work(request, id!);
    });

  router.get(
    '/__host/members/state',
    handle(async (request) => {
      const id = sessionId(request);
      return id && accounts.find(id)
        ? { status: 200, json: accounts.stateOf(id) }
        : signedWith(accounts.startSession());
    }),
  );

  for (const way of ['login', 'register'] as const)
    router.post(
      `/__host/members/${way}`,
      changing(async ({ body }) => {
        const { email, password } = recordOf(body);
        return signedWith(await accounts[way](email, password));
      }),
    );

  router.put(
    '/__host/members/preferences',
    changing(async ({ body }, id) => {
      const { settings, version } = recordOf(body);
      const answer = accounts.savePreferences(accounts.find(id)!, settings, version);
      return { status: answer.conflict ? 409 : 200, json: answer };
    }),
  );

  router.post(
    '/__host/members/logout',
    changing(async ({ body }, id) => {
      accounts.logout(id, accounts.find(id)!, recordOf(body)['all_devices'] === true);
      return { status: 200, json: {} };
    }),
  );
}
