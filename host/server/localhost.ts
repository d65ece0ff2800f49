import type { Server } from 'node:http';
import { type AddressInfo, createServer, type Server as NetServer } from 'node:net';

const MAX_RETRIES = 100;
const LAST_PORT = 65_535;

/**
 * Opens `server` at both addresses of "localhost", IPv4 and IPv6, because browsers may use either. Tries the ports from
 * `port` on, and takes the first one that is free at both addresses. If it were free at only one, a different program
 * could respond at the other. If `port` is 0, takes any free port. The connections to the IPv6 address are handed over
 * to `server`.
 */
export async function listenOnLocalhost(server: Server, port: number) {
  const ipv6Server = createServer({ allowHalfOpen: true, noDelay: true }, (socket) =>
    server.emit('connection', socket),
  );
  for (let failureCount = 0; ; failureCount++) {
    const portToTry = port === 0 ? 0 : port + failureCount;
    try {
      const openPort = await listenAtBothAddresses(server, ipv6Server, portToTry);
      return { port: openPort, close: () => ipv6Server.close() };
    } catch (error) {
      const isLastTry = failureCount === MAX_RETRIES || portToTry === LAST_PORT;
      if (!isPortTaken(error) || isLastTry) throw error;
    }
  }
}

/** Opens the two servers at the same port, and returns it. Throws an error if the port is taken at either address. */
async function listenAtBothAddresses(server: Server, ipv6Server: NetServer, port: number): Promise<number> {
  let openPort = port;
  try {
    openPort = await listenAt(ipv6Server, port, '::1');
  } catch (error) {
    const isIpv6Missing = !isPortTaken(error); // without IPv6, no other program can use the port at ::1
    if (!isIpv6Missing) throw error;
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
