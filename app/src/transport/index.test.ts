// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { type AirportAppRuntime, currentRuntime, publishRuntime } from '../runtime/runtime-object';
import { bindTransport } from '.';
import type { PageContext } from './page/session';

afterEach(() => {
  document.body.replaceChildren();
  sessionStorage.clear();
});

function start(loadPage: () => Promise<void>) {
  publishRuntime({} as AirportAppRuntime);
  const open = vi.fn();
  const bound = bindTransport({} as PageContext['navigation'], {
    loadPage: async () => {
      await loadPage();
      return { bindTransportPageWithAllParts: () => Object.assign(currentRuntime()!, { openTransport: open }) };
    },
  });
  return { open, bound };
}

test('loads the page at the first request, only once, and again after a reported failure', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const loadPage = vi.fn(async () => {});
  const { open, bound } = start(loadPage);
  await bound;
  expect(loadPage).not.toHaveBeenCalled();

  loadPage.mockRejectedValueOnce(new Error('offline'));
  currentRuntime()!.openTransport!(null);
  await vi.waitFor(() => expect(document.body.textContent).toContain('交通資訊暫時無法開啟'));

  const [first, second] = [{}, {}];
  currentRuntime()!.openTransport!(null, first);
  currentRuntime()!.openTransport!(null, second);
  await vi.waitFor(() =>
    expect(open.mock.calls).toEqual([
      [null, first],
      [null, second],
    ]),
  );
  expect(loadPage).toHaveBeenCalledTimes(2);
});

test('opens the page once if its button is tapped twice while it loads', async () => {
  document.body.innerHTML = '<button data-j-action="transport"></button>';
  const { bound } = start(async () => {});
  await bound;
  const button = document.querySelector('button')!;
  const arrived = vi.fn();
  button.addEventListener('click', arrived);
  button.click();
  button.click();
  await vi.waitFor(() => expect(arrived).toHaveBeenCalled());
  await new Promise((done) => setTimeout(done));
  expect(arrived).toHaveBeenCalledOnce();
});

test('does not open the page if the user has switched to another tab while it loaded', async () => {
  document.body.innerHTML = '<button data-j-action="transport"></button>';
  let arrive = () => {};
  const { bound } = start(() => new Promise<void>((done) => (arrive = done)));
  await bound;
  const button = document.querySelector('button')!;
  const arrived = vi.fn();
  button.addEventListener('click', arrived);
  button.click();
  document.dispatchEvent(new CustomEvent('airport-home-page-change'));
  arrive();
  await new Promise((done) => setTimeout(done));
  expect(arrived).not.toHaveBeenCalled();
  button.click();
  expect(arrived).toHaveBeenCalledOnce();
});

test('loads the page at once if a reload has interrupted a guidance', async () => {
  sessionStorage.setItem('airport-active-rail-guidance-v1', '{}');
  const { open, bound } = start(async () => {});
  await bound;
  expect(currentRuntime()!.openTransport).toBe(open);
});
