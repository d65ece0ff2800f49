// @vitest-environment happy-dom
import { afterEach, expect, test } from 'vitest';
import { enterValue, find, settle, startTransportPage, stopTransportPage, tap } from '../page/page-fixture.node';

afterEach(stopTransportPage);

test('asks to search again after a change of tabs has cancelled a search', async () => {
  const { runtime, server } = await startTransportPage();
  // A promise that never settles keeps the search pending, so the loading text is still shown when
  // the tabs change.
  server.changeResponse = () => new Promise(() => undefined);
  runtime.openTransport!(null);
  const status = () => find('#app-transport-lookup-status').textContent;
  await enterValue('#app-transport-flight-code', 'BR198');
  find('.app-transport-flight-form').dispatchEvent(new Event('submit', { bubbles: true, cancelable: true }));
  await settle();
  expect(status()).toBe('正在查詢機場班表…');
  // This first change of tabs cancels the search and sets the prompt. The return below finds
  // nothing pending and leaves the text alone.
  await tap('#app-transport-tab-manual');
  await tap('#app-transport-tab-flight');
  expect(status()).toBe('請搜尋您輸入的班號與日期。');
});
