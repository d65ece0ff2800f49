import type { Server } from 'node:http';
import { type AddressInfo, createServer, type Server as NetServer } from 'node:net';

const MAX_TRIES = 100;
const LAST_PORT = 65_535;

/**
 * Opens `server` at both addresses of "localhost", IPv4 and IPv6, because browsers may use either. Tries the ports from
 * `port` on, and takes the first one that is free at both addresses: at the other address, a different program could
 * respond. If `port` is 0, takes any free port. The connections to the IPv6 address are handed over to `server`.
 */
export async function listenOnLocalhost(server: Server, port: number) {
  const ipv6Server = createServer({ allowHalfOpen: true, noDelay: true }, (socket) =>
    server.emit('connection', socket),
  );
  const lastPort = Math.min(port + MAX_TRIES, LAST_PORT);
  let portToTry = port;
  for (;;) {
    try {
      const openPort = await listenAtBoth(server, ipv6Server, portToTry);
      return { port: openPort, close: () => ipv6Server.close() };
    } catch (error) {
      if (!isPortTaken(error) || portToTry === lastPort) throw error;
    }
    if (port !== 0) portToTry++;
  }
}

/** Opens the two servers at the same port, and returns it. Throws an error if the port is taken at either address. */
async function listenAtBoth(server: Server, ipv6Server: NetServer, port: number): Promise<number> {
  let openPort = port;
  try {
    openPort = await listenAt(ipv6Server, port, '::1');
  } catch (error) {
    if (isPortTaken(error)) throw error;
    // this computer has no IPv6 address, so no other program can use the port there
  }
  try {
    return await listenAt(server, openPort, '127.0.0.1');
  } catch (error) {
    ipv6Server.close();
    throw error;
  }
}

/** Opens a server, and returns its port. If `port` is 0, the system chooses a free one. */
const listenAt = (server: NetServer, port: number, address: string) =>
  new Promise<number>((done, failed) => {
    server.once('error', failed);
    server.listen(port, address, () => {
      server.off('error', failed);
      done((server.address() as AddressInfo).port);
    });
  });

const isPortTaken = (error: unknown) => (error as NodeJS.ErrnoException).code === 'EADDRINUSE';
