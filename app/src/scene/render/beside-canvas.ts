import type { WebGLRenderer } from 'three';
import { untilDrawn } from './programs-ahead';

export type BesideCanvas = { untilDrawn(): Promise<void>; show(): void };

/**
 * Makes the renderer draw into an offscreen framebuffer instead of the canvas. `show` copies the finished frame to the
 * canvas.
 * Without a graphics card, the browser blocks the main thread until everything drawn on a canvas is finished, so a
 * panel would open only after the frame. Wait for `waitUntilDrawn` before `show`, so that the copy does not block
 * either.
 */
export function drawBesideCanvas(renderer: WebGLRenderer): BesideCanvas {
  const gl = renderer.getContext() as WebGL2RenderingContext;
  const bind = gl.bindFramebuffer.bind(gl);
  const drawBuffers = gl.drawBuffers.bind(gl);
  const setViewport = gl.viewport.bind(gl);
  let picture: WebGLFramebuffer;
  let colour: WebGLRenderbuffer;
  let depth: WebGLRenderbuffer;
  const size = { width: 0, height: 0 };

  function matchCanvas(): void {
    const { drawingBufferWidth: width, drawingBufferHeight: height } = gl;
    if (size.width === width && size.height === height) return;
    Object.assign(size, { width, height });
    gl.bindRenderbuffer(gl.RENDERBUFFER, colour);
    gl.renderbufferStorage(gl.RENDERBUFFER, gl.RGBA8, width, height);
    gl.bindRenderbuffer(gl.RENDERBUFFER, depth);
    gl.renderbufferStorage(gl.RENDERBUFFER, gl.DEPTH_COMPONENT24, width, height);
  }

  function begin(): void {
    picture = gl.createFramebuffer();
    colour = gl.createRenderbuffer();
    depth = gl.createRenderbuffer();
    size.width = 0;
    matchCanvas();
    bind(gl.FRAMEBUFFER, picture);
    gl.framebufferRenderbuffer(gl.FRAMEBUFFER, gl.COLOR_ATTACHMENT0, gl.RENDERBUFFER, colour);
    gl.framebufferRenderbuffer(gl.FRAMEBUFFER, gl.DEPTH_ATTACHMENT, gl.RENDERBUFFER, depth);
  }

  gl.bindFramebuffer = (target, framebuffer) => bind(target, framebuffer ?? picture);
  gl.drawBuffers = (buffers) => {
    const [first] = buffers;
    drawBuffers(first === gl.BACK ? [gl.COLOR_ATTACHMENT0] : buffers);
  };
  gl.viewport = (...box) => {
    matchCanvas(); // the canvas may have been resized
    setViewport(...box);
  };
  renderer.domElement.addEventListener('webglcontextrestored', begin);
  begin();

  return {
    untilDrawn: () => untilDrawn(renderer),
    show(): void {
      const { width, height } = size;
      bind(gl.READ_FRAMEBUFFER, picture);
      bind(gl.DRAW_FRAMEBUFFER, null);
      gl.blitFramebuffer(0, 0, width, height, 0, 0, width, height, gl.COLOR_BUFFER_BIT, gl.NEAREST);
      bind(gl.FRAMEBUFFER, picture);
    },
  };
}
