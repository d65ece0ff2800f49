import { join } from 'node:path';
import type { HostHandler, HostRequest, HostResponse, HostRouter } from '../server/router';
import { createMemberAccounts } from './member-accounts';
import { readJsonObject, respondToRefusals } from './refusal';

const COOKIE = 'host_member';
const COOKIE_AGE_S = 180 * 86_400;

function readSessionId({ headers }: HostRequest): string | undefined {
  const cookies = (headers['cookie'] ?? '').split(';').map((cookie) => cookie.trim().split('='));
  const sessionCookie = cookies.find(([name]) => name === COOKIE);
  return sessionCookie?.[1];
}

/** Like `respondToRefusals`, but in the form that the app expects of the member service: the code is in `error`. */
const respondToMemberRefusals = (handler: HostHandler): HostHandler =>
  respondToRefusals(handler, ({ message, code }) => ({ message, error: code }));

/** Adds the endpoints of the member service. The session id is in a cookie that scripts cannot read. */
export function mount(router: HostRouter): void {
  const accounts = createMemberAccounts({ folder: join(router.folders.state, 'members') });

  const respondWithSession = (id: string): HostResponse => ({
    status: 200,
    json: accounts.describeSession(id),
    headers: {
      'Set-Cookie': `${COOKIE}=${id}; Path=/__host/members; HttpOnly; SameSite=Strict; Max-Age=${COOKIE_AGE_S}`,
    },
  });

  /**
   * Wraps the handler of a request that changes something. Other web sites cannot send such a request, because they do
   * not know the session's token. `work` receives the id of the session.
   */
  const withTokenCheck = (work: (request: HostRequest, sessionId: string) => Promise<HostResponse>) =>
    respondToMemberRefusals((request) => {
      const sessionId = readSessionId(request);
      accounts.checkToken(sessionId, request.headers['x-member-csrf']);
      return work(request, sessionId!);
    });

  router.get(
    '/__host/members/state',
    respondToMemberRefusals(async (request) => {
      const id = readSessionId(request);
      if (id && accounts.findSession(id)) return { status: 200, json: accounts.describeSession(id) };
      return respondWithSession(accounts.startSession());
    }),
  );

  for (const action of ['login', 'register'] as const)
    router.post(
      `/__host/members/${action}`,
      withTokenCheck(async ({ body }) => {
        const { email, password } = readJsonObject(body);
        return respondWithSession(await accounts[action](email, password));
      }),
    );

  router.put(
    '/__host/members/preferences',
    withTokenCheck(async ({ body }, id) => {
      const { settings, version } = readJsonObject(body);
      const result = accounts.savePreferences(accounts.findSession(id)!, settings, version);
      return { status: result.conflict ? 409 : 200, json: result };
    }),
  );

  router.post(
    '/__host/members/logout',
    withTokenCheck(async ({ body }, id) => {
      accounts.logout(id, accounts.findSession(id)!, readJsonObject(body)['all_devices'] === true);
      return { status: 200, json: {} };
    }),
  );
}
