// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { wrapToolPanelBody } from './tool-panels';

test('what is added to a panel joins its body, and a panel that is written anew loses what it held', async () => {
  document.body.innerHTML = '<section><header class="panel-heading">捷運</header><p>列車</p></section>';
  const panel = document.querySelector('section')!;
  const { dispose } = wrapToolPanelBody(panel);
  panel.insertAdjacentHTML('beforeend', '<p>車站</p>');
  await new Promise((done) => setTimeout(done));
  expect(panel.lastElementChild!.textContent).toBe('列車車站');
  panel.innerHTML = '<header class="panel-heading">公車</header><p>月台</p>';
  await new Promise((done) => setTimeout(done));
  expect([panel.children.length, panel.textContent]).toEqual([2, '公車月台']);
  dispose();
});
