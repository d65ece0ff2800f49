import type { Server } from 'node:http';
import { type AddressInfo, createServer, type Server as NetServer } from 'node:net';

const MAX_TRIES = 100;
const LAST_PORT = 65_535;

/**
 * Opens `server` at both addresses of "localhost", IPv4 and IPv6, because browsers may use either. Tries the ports from
 * `port` on, and takes the first one that is free at both addresses: at the other address, a different program could
 * respond. If `port` is 0, takes any free port.
 */
export async function listenOnLocalhost(server: Server, port: number) {
  const ipv6Server = createServer({ allowHalfOpen: true, noDelay: true }, (socket) =>
    server.emit('connection', socket),
  );
  const isAnyPort = port === 0;
  for (let portToTry = port; ; portToTry += isAnyPort ? 0 : 1) {
    try {
      const freePort = await listenAt(ipv6Server, portToTry, '::1').catch((error: unknown) => {
        if (isPortTaken(error)) throw error;
        return portToTry; // this computer does not have this address, so no other program can use the port there
      });
      return { port: await listenAt(server, freePort, '127.0.0.1'), close: () => ipv6Server.close() };
    } catch (error) {
      ipv6Server.close();
      if (!isPortTaken(error) || portToTry === Math.min(port + MAX_TRIES, LAST_PORT)) throw error;
    }
  }
}

const listenAt = (server: NetServer, port: number, address: string) =>
  new Promise<number>((done, failed) => {
    server.once('error', failed);
    server.listen(port, address, () => {
      server.off('error', failed);
      done((server.address() as AddressInfo).port);
    });
  });

const isPortTaken = (error: unknown) => (error as NodeJS.ErrnoException).code === 'EADDRINUSE';
