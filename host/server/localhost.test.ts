import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, expect, test } from 'vitest';
import { listenOnLocalhost } from './localhost';

const open: { close(): void }[] = [];
afterEach(() => {
  for (const one of open.splice(0)) one.close();
});

/** Opens another program's server at an address of this computer. Undefined if the address does not exist. */
async function occupy(address: string): Promise<number | undefined> {
  const other = createServer((_, response) => response.end('another program'));
  open.push(other);
  return new Promise((done) => {
    other.once('error', () => done(undefined));
    other.listen(0, address, () => done((other.address() as AddressInfo).port));
  });
}

async function serve(port: number) {
  const server: Server = createServer((_, response) => response.end('Quillbay'));
  const place = await listenOnLocalhost(server, port);
  open.push(place, server);
  return place.port;
}

const read = async (address: string, port: number) => (await fetch(`http://${address}:${port}/`)).text();

test.each(['127.0.0.1', '[::1]'])('skips a port that another program uses at %s', async (address) => {
  const taken = await occupy(address.replace(/[[\]]/g, ''));
  if (!taken) return; // this computer does not have this address
  const port = await serve(taken);
  expect(port).toBeGreaterThan(taken);
  expect(await read('127.0.0.1', port)).toBe('Quillbay');
  expect(await read(address, port)).toBe('Quillbay');
  expect(await read(address, taken)).toBe('another program');
});
