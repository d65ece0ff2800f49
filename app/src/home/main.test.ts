// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';

vi.mock('./start-home', () => ({ startHome: () => Promise.reject(new Error('a step failed')) }));

test('reloads a page that the browser restores from its cache, even if its start has failed', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  const reload = vi.spyOn(location, 'reload').mockReturnValue();
  sessionStorage.setItem('airport-home-departure-v1', JSON.stringify({ airport: 'RCKH' }));
  await import('./main');
  window.dispatchEvent(Object.assign(new Event('pageshow'), { persisted: true }));
  expect(reload).toHaveBeenCalledOnce();
  expect(sessionStorage.getItem('airport-home-return-v1')).toContain('RCKH');
});
