// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { watchVoiceStatus } from './voice-status';

afterEach(() => vi.unstubAllGlobals());

test('from an invalid response, the settings show the fields that are valid', async () => {
  document.body.innerHTML = '<p id="voice-model-note"></p><input id="boarding-sound" />';
  const languages = ['zh', { a: null }, '很長'.repeat(3000), 'en'];
  vi.stubGlobal('fetch', async () => Response.json({ mode: 'segments', count: { a: null }, languages }));
  const watch = watchVoiceStatus('RCTP');
  const note = document.getElementById('voice-model-note')!;
  await vi.waitFor(() => expect(note.textContent).toContain('已啟用 0 個共用片段'));
  expect(document.getElementById('boarding-sound')!.title).toBe('啟用新登機通知：提示音、中文、英文依序播放');
  watch.dispose();
});
