import type { WebGLRenderer } from 'three';
import { waitUntilDrawn } from './programs-ahead';

export type OffscreenFrame = { waitUntilDrawn(): Promise<void>; show(): void };

/**
 * Makes the renderer draw into an offscreen framebuffer. `show` copies the finished frame to the canvas.
 * This is for devices without a graphics card. There, drawing on a canvas makes the browser block the main thread until
 * the frame is finished, so that a tapped panel opens late. Call `show` only after `waitUntilDrawn`, or the copy blocks
 * as well.
 */
export function renderOffscreen(renderer: WebGLRenderer): OffscreenFrame {
  const gl = renderer.getContext() as WebGL2RenderingContext;
  const bindFramebuffer = gl.bindFramebuffer.bind(gl);
  const drawBuffers = gl.drawBuffers.bind(gl);
  const setViewport = gl.viewport.bind(gl);
  let offscreenBuffer: WebGLFramebuffer;
  let colourBuffer: WebGLRenderbuffer;
  let depthBuffer: WebGLRenderbuffer;
  const size = { width: 0, height: 0 };

  function resizeToCanvas(): void {
    const { drawingBufferWidth: width, drawingBufferHeight: height } = gl;
    if (size.width === width && size.height === height) return;
    Object.assign(size, { width, height });
    gl.bindRenderbuffer(gl.RENDERBUFFER, colourBuffer);
    gl.renderbufferStorage(gl.RENDERBUFFER, gl.RGBA8, width, height);
    gl.bindRenderbuffer(gl.RENDERBUFFER, depthBuffer);
    gl.renderbufferStorage(gl.RENDERBUFFER, gl.DEPTH_COMPONENT24, width, height);
  }

  function createBuffers(): void {
    offscreenBuffer = gl.createFramebuffer();
    colourBuffer = gl.createRenderbuffer();
    depthBuffer = gl.createRenderbuffer();
    size.width = 0; // the new buffers have no size yet
    resizeToCanvas();
    bindFramebuffer(gl.FRAMEBUFFER, offscreenBuffer);
    gl.framebufferRenderbuffer(gl.FRAMEBUFFER, gl.COLOR_ATTACHMENT0, gl.RENDERBUFFER, colourBuffer);
    gl.framebufferRenderbuffer(gl.FRAMEBUFFER, gl.DEPTH_ATTACHMENT, gl.RENDERBUFFER, depthBuffer);
  }

  gl.bindFramebuffer = (target, framebuffer) => bindFramebuffer(target, framebuffer ?? offscreenBuffer);
  gl.drawBuffers = (buffers) => {
    const [first] = buffers;
    drawBuffers(first === gl.BACK ? [gl.COLOR_ATTACHMENT0] : buffers);
  };
  gl.viewport = (...box) => {
    resizeToCanvas(); // the canvas may have been resized
    setViewport(...box);
  };
  renderer.domElement.addEventListener('webglcontextrestored', createBuffers);
  createBuffers();

  return {
    waitUntilDrawn: () => waitUntilDrawn(renderer),
    show(): void {
      const { width, height } = size;
      bindFramebuffer(gl.READ_FRAMEBUFFER, offscreenBuffer);
      bindFramebuffer(gl.DRAW_FRAMEBUFFER, null);
      gl.blitFramebuffer(0, 0, width, height, 0, 0, width, height, gl.COLOR_BUFFER_BIT, gl.NEAREST);
      bindFramebuffer(gl.FRAMEBUFFER, offscreenBuffer);
    },
  };
}
