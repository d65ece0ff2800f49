import { join } from 'node:path';
import type { HostRequest, HostResponse, HostRouter } from '../server/router';
import { createMemberAccounts } from './member-accounts';
import { Refusal, readJsonObject } from './refusal';

const COOKIE = 'host_member';

/** Adds the endpoints of the member service. The session id is in a cookie that scripts cannot read. */
export function mount(router: HostRouter): void {
  const accounts = createMemberAccounts({ folder: join(router.folders.state, 'members') });

  const readSessionId = ({ headers }: HostRequest) =>
    (headers['cookie'] ?? '')
      .split(';')
      .map((pair) => pair.trim().split('='))
      .find(([name]) => name === COOKIE)?.[1];

  const respondWithSession = (id: string): HostResponse => ({
    status: 200,
    json: accounts.stateOf(id),
    headers: { 'Set-Cookie': `${COOKIE}=${id}; Path=/__host/members; HttpOnly; SameSite=Strict; Max-Age=15552000` },
  });

  /**
   * Converts errors for the user to responses that the app's member client can read: the text in `message`, a code in
   * `error`.
   */
  const handle = (work: (request: HostRequest) => Promise<HostResponse>) => async (request: HostRequest) => {
    try {
      return await work(request);
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      return { status: error.status, json: { message: error.message, error: error.code } };
    }
  };

  const handleChange = (work: (request: HostRequest, id: string) => Promise<HostResponse>) =>
    handle((request) => {
      const id = readSessionId(request);
      accounts.checkToken(id, request.headers['x-member-csrf']);
      return work(request, id!);
    });

  router.get(
    '/__host/members/state',
    handle(async (request) => {
      const id = readSessionId(request);
      return id && accounts.find(id)
        ? { status: 200, json: accounts.stateOf(id) }
        : respondWithSession(accounts.startSession());
    }),
  );

  for (const action of ['login', 'register'] as const)
    router.post(
      `/__host/members/${action}`,
      handleChange(async ({ body }) => {
        const { email, password } = readJsonObject(body);
        return respondWithSession(await accounts[action](email, password));
      }),
    );

  router.put(
    '/__host/members/preferences',
    handleChange(async ({ body }, id) => {
      const { settings, version } = readJsonObject(body);
      const answer = accounts.savePreferences(accounts.find(id)!, settings, version);
      return { status: answer.conflict ? 409 : 200, json: answer };
    }),
  );

  router.post(
    '/__host/members/logout',
    handleChange(async ({ body }, id) => {
      accounts.logout(id, accounts.find(id)!, readJsonObject(body)['all_devices'] === true);
      return { status: 200, json: {} };
    }),
  );
}
