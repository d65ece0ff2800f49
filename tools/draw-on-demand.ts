import type { Page } from 'playwright-core';

const drawOnDemandScript = (isInSoftware: boolean) => /* js */ `if (location.pathname.startsWith('/airports/')) {
  let isDrawing = false;
  let draws = 0;
  const hold = (owner, name) => {
    const draw = owner[name];
    owner[name] = function (...args) {
      if (!isDrawing) return;
      draws++;
      draw.apply(this, args);
    };
  };
  const context = WebGL2RenderingContext.prototype;
  for (const name of ['drawElements', 'drawArrays', 'drawElementsInstanced', 'drawArraysInstanced', 'clear'])
    hold(context, name);
  // Without a graphics card, a page draws into an offscreen framebuffer and copies the frame to the canvas later.
  let shown = 0;
  const { blitFramebuffer } = context;
  context.blitFramebuffer = function (...args) {
    shown++;
    blitFramebuffer.apply(this, args);
  };
  const { getExtension } = context;
  context.getExtension = function (name) {
    if (name === 'WEBGL_debug_renderer_info' && !${isInSoftware}) return null;
    const extension = getExtension.call(this, name);
    if (name === 'WEBGL_multi_draw' && extension) hold(extension, 'multiDrawElementsWEBGL');
    return extension;
  };

  // three.js announces its scenes and renderers to this event target.
  const made = [];
  window.__THREE_DEVTOOLS__ ??= new EventTarget();
  __THREE_DEVTOOLS__.addEventListener('observe', ({ detail }) => made.push(new WeakRef(detail)));

  window.__drawOnePicture = async () => {
    for (const thing of made.map((reference) => reference.deref())) {
      if (thing?.shadowMap) thing.shadowMap.needsUpdate = true;
      if (thing?.isScene) for (const { shadow } of thing.children) if (shadow) shadow.needsUpdate = true;
    }
    isDrawing = true;
    draws = 0;
    for (let frame = 0; frame < 30 && draws === 0; frame++) await new Promise(requestAnimationFrame);
    isDrawing = false;
    const before = shown;
    for (let frame = 0; frame < 600 && before > 0 && shown === before; frame++) await new Promise(requestAnimationFrame);
  };

  // The app's own screenshots copy the canvas with drawImage(), so they need a drawn frame, too.
  const { drawImage } = CanvasRenderingContext2D.prototype;
  CanvasRenderingContext2D.prototype.drawImage = function (source, ...place) {
    drawImage.call(this, source, ...place);
    if (!isDrawing && source.closest?.('#viewport')) __drawOnePicture();
  };
}`;

/**
 * Passes the draw calls of an airport page on only for screenshots. Without a graphics card, one frame takes seconds
 * and all cores, and the page's clock stands still meanwhile. Apart from that the page runs as usual, and compiles its
 * shaders.
 * Pages draw in another way when they find no graphics card, so this hides that there is none, unless `isInSoftware` is
 * true.
 */
export async function drawOnDemand(page: Page, isInSoftware = false): Promise<void> {
  await page.addInitScript(drawOnDemandScript(isInSoftware));
  const screenshot = page.screenshot.bind(page);
  page.screenshot = async (options) => {
    await page.evaluate('window.__drawOnePicture?.()');
    return screenshot(options);
  };
}
