import type { HostSimulation } from './clock';

/** A request to one of the host's own services, below /__host/. `body` is parsed if it is JSON, and bytes otherwise. */
export type HostRequest = {
  method: string;
  path: string;
  /** Decoded values of the variable parts of the path. For the route "/__host/members/:name", they contain `name`. */
  params: Readonly<Record<string, string>>;
  query: URLSearchParams;
  headers: Readonly<Record<string, string | undefined>>;
  body: unknown;
};

export type HostResponse = {
  status: number;
  json?: unknown;
  bytes?: Uint8Array;
  contentType?: string;
  headers?: Readonly<Record<string, string>>;
};

export type HostHandler = (request: HostRequest) => HostResponse | Promise<HostResponse>;

/**
 * What the modules of host/native-services/ use to add their endpoints. Each module exports `mount(router)`. All paths
 * must begin with /__host/. If a handler throws an error, the response has the status 500 and the body `{ error, code
 * }`: the error's message, and its code if it has one.
 */
export type HostRouter = {
  get(path: string, handler: HostHandler): void;
  post(path: string, handler: HostHandler): void;
  put(path: string, handler: HostHandler): void;
  delete(path: string, handler: HostHandler): void;
  /** Folders for stored data. In `state`, each service has its own folder or file. */
  readonly folders: { readonly state: string; readonly packages: string };
  readonly simulation: HostSimulation;
};

type Route = { method: string; segments: string[]; handler: HostHandler };

export function createRouter({ folders, simulation }: Pick<HostRouter, 'folders' | 'simulation'>) {
  const routes: Route[] = [];
  const addRoutesFor = (method: string) => (path: string, handler: HostHandler) => {
    if (!path.startsWith('/__host/')) throw new Error(`${path} is not below /__host/`);
    routes.push({ method, segments: path.split('/'), handler });
  };
  const router: HostRouter = {
    get: addRoutesFor('GET'),
    post: addRoutesFor('POST'),
    put: addRoutesFor('PUT'),
    delete: addRoutesFor('DELETE'),
    folders,
    simulation,
  };

  async function handleRequest(request: Omit<HostRequest, 'params'>): Promise<HostResponse> {
    const segments = request.path.split('/');
    let pathExists = false;
    for (const route of routes) {
      const params = matchRoute(route.segments, segments);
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

  return {
    router,
    answer: async (request: Omit<HostRequest, 'params'>) => withHostDate(await handleRequest(request), simulation),
  };
}

/** Adds a Date header with the host's time to a response. Simulated phones set their clocks by it. */
export const withHostDate = (response: HostResponse, simulation: HostSimulation): HostResponse => ({
  ...response,
  headers: { Date: new Date(simulation.now()).toUTCString(), ...response.headers },
});

/**
 * Compares the segments of a route and a path. Returns the values of the route's variable segments, or undefined if the
 * path does not match.
 */
function matchRoute(route: readonly string[], path: readonly string[]): Record<string, string> | undefined {
  if (route.length !== path.length) return undefined;
  const params: Record<string, string> = {};
  for (const [index, routeSegment] of route.entries()) {
    const pathSegment = path[index]!;
    const isVariable = routeSegment.startsWith(':');
    if (isVariable) params[routeSegment.slice(1)] = pathSegment;
    else if (routeSegment !== pathSegment) return undefined;
  }
  return params;
}
