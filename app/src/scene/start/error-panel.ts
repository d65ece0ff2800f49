export const NO_GRAPHICS = '瀏覽器無法啟用 WebGL。請開啟硬體加速後重新載入。';

/**
 * Shows an error message and a button to reload in place of the scene. Returns false if the page has no error panel.
 */
export function showErrorPanel(message: string, document = globalThis.document): boolean {
  const state = document.body.dataset;
  state['sceneLoadState'] = 'error';
  state['sceneLoadMessage'] = message;
  const screen = document.getElementById('loading');
  if (screen) screen.hidden = true;
  const panel = document.getElementById('error-panel');
  const messageElement = document.getElementById('error-message');
  if (!panel || !messageElement) return false;
  messageElement.textContent = message;
  panel.hidden = false;
  return true;
}
