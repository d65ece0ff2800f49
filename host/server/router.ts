import type { HostClock } from './clock';

/** A request below /__host/, as a handler sees it. The body is parsed JSON, or bytes for any other content type. */
export type HostRequest = {
  method: string;
  path: string;
  /** The parts of the path that the route names, decoded: "/__host/members/:name" gives `name`. */
  params: Readonly<Record<string, string>>;
  query: URLSearchParams;
  headers: Readonly<Record<string, string | undefined>>;
  body: unknown;
};

export type HostAnswer = {
  status: number;
  json?: unknown;
  bytes?: Uint8Array;
  contentType?: string;
  headers?: Readonly<Record<string, string>>;
};

export type HostHandler = (request: HostRequest) => HostAnswer | Promise<HostAnswer>;

/**
 * What a module of host/native-services/ gets: it exports `mount(router)` and adds its paths there, each below
 * /__host/. A handler that throws answers 500 with the error's message, and its code if it has one: `{ error, code }`.
 */
export type HostRouter = {
  get(path: string, handler: HostHandler): void;
  post(path: string, handler: HostHandler): void;
  put(path: string, handler: HostHandler): void;
  delete(path: string, handler: HostHandler): void;
  /** `state` is where a service keeps what must outlive the host, in a folder or file of its own name. */
  readonly folders: { readonly state: string; readonly packages: string };
  readonly clock: HostClock;
};

type Route = { method: string; segments: string[]; handler: HostHandler };

export function createRouter({ folders, clock }: Pick<HostRouter, 'folders' | 'clock'>) {
  const routes: Route[] = [];
  const adder = (method: string) => (path: string, handler: HostHandler) => {
    if (!path.startsWith('/__host/')) throw new Error(`${path} is not below /__host/`);
    routes.push({ method, segments: path.split('/'), handler });
  };
  const router: HostRouter = {
    get: adder('GET'),
    post: adder('POST'),
    put: adder('PUT'),
    delete: adder('DELETE'),
    folders,
    clock,
  };

  async function answerUndated(request: Omit<HostRequest, 'params'>): Promise<HostAnswer> {
    const segments = request.path.split('/');
    let pathExists = false;
    for (const route of routes) {
      const params = match(route.segments, segments);
      if (!params) continue;
      pathExists = true;
      if (route.method !== request.method) continue;
      try {
        return await route.handler({ ...request, params });
      } catch (error) {
        const { message = String(error), code } = error as { message?: string; code?: unknown };
        return { status: 500, json: { error: message, ...(typeof code === 'string' ? { code } : {}) } };
      }
    }
    return pathExists
      ? { status: 405, json: { error: `${request.path} does not take ${request.method}` } }
      : { status: 404, json: { error: `the host has no service at ${request.path}` } };
  }

  /** Phones set their clocks by it. */
  async function answer(request: Omit<HostRequest, 'params'>): Promise<HostAnswer> {
    const answered = await answerUndated(request);
    return { ...answered, headers: { Date: new Date(clock.now()).toUTCString(), ...answered.headers } };
  }

  return { router, answer };
}

function match(route: readonly string[], path: readonly string[]): Record<string, string> | undefined {
  if (route.length !== path.length) return undefined;
  const params: Record<string, string> = {};
  for (const [index, wanted] of route.entries()) {
    const given = path[index]!;
    if (wanted.startsWith(':')) params[wanted.slice(1)] = given;
    else if (wanted !== given) return undefined;
  }
  return params;
}
