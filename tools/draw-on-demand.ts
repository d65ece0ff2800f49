import type { Page } from 'playwright-core';

const drawOnDemandScript = (
  revealsMissingGraphicsCard: boolean,
) => /* js */ `if (location.pathname.startsWith('/airports/')) {
  let isDrawing = false;
  let drawCount = 0;
  const ignoreUnlessDrawing = (context, method) => {
    const draw = context[method];
    context[method] = function (...args) {
      if (!isDrawing) return;
      drawCount++;
      draw.apply(this, args);
    };
  };
  const context = WebGL2RenderingContext.prototype;
  for (const method of ['drawElements', 'drawArrays', 'drawElementsInstanced', 'drawArraysInstanced', 'clear'])
    ignoreUnlessDrawing(context, method);
  // Without a graphics card, pages draw offscreen and copy the finished frame to the canvas later. This counts the
  // copies.
  let copyCount = 0;
  const { blitFramebuffer } = context;
  context.blitFramebuffer = function (...args) {
    copyCount++;
    blitFramebuffer.apply(this, args);
  };
  const { getExtension } = context;
  context.getExtension = function (name) {
    if (name === 'WEBGL_debug_renderer_info' && !${revealsMissingGraphicsCard}) return null;
    const extension = getExtension.call(this, name);
    if (name === 'WEBGL_multi_draw' && extension) ignoreUnlessDrawing(extension, 'multiDrawElementsWEBGL');
    return extension;
  };

  // three.js announces its scenes and renderers to this event target.
  const scenesAndRenderers = [];
  window.__THREE_DEVTOOLS__ ??= new EventTarget();
  __THREE_DEVTOOLS__.addEventListener('observe', ({ detail }) => scenesAndRenderers.push(new WeakRef(detail)));

  const waitUntil = async (isDone, maxFrames) => {
    for (let frame = 0; frame < maxFrames && !isDone(); frame++) await new Promise(requestAnimationFrame);
  };

  window.__drawOneFrame = async () => {
    // Draws the shadows again, because their earlier draw calls were ignored.
    for (const object of scenesAndRenderers.map((reference) => reference.deref())) {
      if (object?.shadowMap) object.shadowMap.needsUpdate = true;
      if (object?.isScene) for (const { shadow } of object.children) if (shadow) shadow.needsUpdate = true;
    }
    isDrawing = true;
    drawCount = 0;
    await waitUntil(() => drawCount > 0, 30);
    isDrawing = false;
    const copiesBefore = copyCount;
    const isDrawnOffscreen = copyCount > 0;
    if (isDrawnOffscreen) await waitUntil(() => copyCount > copiesBefore, 600);
  };

  // The app's own screenshots copy the canvas with drawImage(), and try again while the copy is empty. So the frame is
  // drawn after the first try.
  const { drawImage } = CanvasRenderingContext2D.prototype;
  CanvasRenderingContext2D.prototype.drawImage = function (source, ...area) {
    drawImage.call(this, source, ...area);
    if (!isDrawing && source.closest?.('#viewport')) __drawOneFrame();
  };
}`;

/**
 * Makes an airport's page draw only for screenshots, and ignore its other draw calls. Otherwise the page runs as usual,
 * and compiles its shaders. Without a graphics card, each frame would take seconds on all cores, and stop the page's
 * clock meanwhile.
 * Pages draw in another way when they notice that there is no graphics card. So the card's name is hidden from them, as
 * some phones do, unless `revealsMissingGraphicsCard` is true.
 */
export async function drawOnDemand(page: Page, revealsMissingGraphicsCard = false): Promise<void> {
  await page.addInitScript(drawOnDemandScript(revealsMissingGraphicsCard));
  const screenshot = page.screenshot.bind(page);
  page.screenshot = async (options) => {
    await page.evaluate('window.__drawOneFrame?.()');
    return screenshot(options);
  };
}
