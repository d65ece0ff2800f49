const SOFTWARE_RENDERER = /swiftshader|llvmpipe|softpipe|software|basic render/i;

/** Whether the browser draws 3D without a graphics card. Returns false if it hides the card's name. */
export function isDrawnInSoftware(document: Document): boolean {
  const context = document.createElement('canvas').getContext('webgl2');
  const rendererInfo = context?.getExtension('WEBGL_debug_renderer_info');
  if (!context || !rendererInfo) return false;
  const isSoftware = SOFTWARE_RENDERER.test(String(context.getParameter(rendererInfo.UNMASKED_RENDERER_WEBGL)));
  context.getExtension('WEBGL_lose_context')?.loseContext(); // Browsers allow only a few contexts for each page.
  return isSoftware;
}
