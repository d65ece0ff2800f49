import type { Server } from 'node:http';
import { type AddressInfo, createServer, type Server as NetServer } from 'node:net';

const MAX_TRIES = 100;
const LAST_PORT = 65_535;

/**
 * Opens `server` at both addresses of "localhost", because browsers may use either. Takes the first port from `port` on
 * that is free at both, or any free one for 0. Otherwise another program could answer at one of them.
 */
export async function listenOnLocalhost(server: Server, port: number) {
  const second = createServer({ allowHalfOpen: true, noDelay: true }, (socket) => server.emit('connection', socket));
  for (let next = port; ; next += port && 1) {
    try {
      const free = await open(second, next, '::1').catch((error: unknown) => {
        if (isTaken(error)) throw error;
        return next; // this computer does not have this address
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
