import type { MemberSettings } from './settings';

type Account = { settings: MemberSettings; version: number };

/** Mocks a member service with one account. Set its fields to change its responses. */
export function createFakeMemberService({ version = 7, settings = {} }: { version?: number; settings?: object } = {}) {
  const service = {
    account: { settings: settings as MemberSettings, version } as Account,
    email: 'lin@example.tw' as string | undefined,
    online: true,
    /** While set, the response to every change instead of its result. */
    fixedResponse: undefined as { status: number; body: object } | undefined,
    responseDelay: Promise.resolve(),
    /** Delays changes from now on, until the returned function is called. */
    delayChanges(): () => void {
      let release = () => {};
      service.responseDelay = new Promise((done) => {
        release = done;
      });
      return release;
    },
    /** Accepts changes, but lets their responses fail. */
    losesResponses: false,
    /** Bodies of all changes, accepted or not, in order. */
    uploads: [] as { settings: MemberSettings; version: number }[],
    fetch: (async (url: string, { method = 'GET', body }: RequestInit = {}) => {
      if (!service.online) throw new TypeError('Failed to fetch');
      if (method === 'GET') return Response.json(state());
      if (!String(url).endsWith('/preferences')) return Response.json({});
      const upload = JSON.parse(String(body));
      service.uploads.push(upload);
      await service.responseDelay;
      const { fixedResponse, account } = service;
      if (fixedResponse) return Response.json(fixedResponse.body, { status: fixedResponse.status });
      const conflict = upload.version !== account.version;
      if (!conflict) service.account = { settings: upload.settings, version: account.version + 1 };
      if (service.losesResponses) throw new TypeError('Failed to fetch');
      const answer = { settings: service.account.settings, settings_version: service.account.version, conflict };
      return Response.json(answer, { status: conflict ? 409 : 200 });
    }) as typeof fetch,
  };
  const state = () => {
    const { email, account } = service;
    const member = email && { email, settings: account.settings, settings_version: account.version };
    return { csrf: 'token', pending: false, ...(member ? { member } : {}) };
  };
  return service;
}
