import type { Server } from 'node:http';
import { type AddressInfo, createServer, type Server as NetServer } from 'node:net';

const MAX_TRIES = 100;
const LAST_PORT = 65_535;

/**
 * Opens `server` at both addresses that "localhost" has, as browsers ask either: at the first port from `port` on that
 * is free at both, or at any for 0. Another program at one of them would be shown in the host's place.
 */
export async function listenOnLocalhost(server: Server, port: number) {
  const second = createServer({ allowHalfOpen: true, noDelay: true }, (socket) => server.emit('connection', socket));
  for (let next = port; ; next += port && 1) {
    try {
      const free = await open(second, next, '::1').catch((error: unknown) => {
        if (isTaken(error)) throw error;
        return next; // this computer has no such address
      });
      return { port: await open(server, free, '127.0.0.1'), close: () => second.close() };
    } catch (error) {
      second.close();
      if (!isTaken(error) || next === Math.min(port + MAX_TRIES, LAST_PORT)) throw error;
    }
  }
}

const open = (server: NetServer, port: number, address: string) =>
  new Promise<number>((done, failed) => {
    server.once('error', failed);
    server.listen(port, address, () => {
      server.off('error', failed);
      done((server.address() as AddressInfo).port);
    });
  });

const isTaken = (error: unknown) => (error as NodeJS.ErrnoException).code === 'EADDRINUSE';
