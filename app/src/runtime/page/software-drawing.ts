const SOFTWARE = /swiftshader|llvmpipe|softpipe|software|basic render/i;

/** Whether the browser draws 3D without a graphics card. Where it hides the card's name, nobody knows, and it counts as one. */
export function isDrawnInSoftware(document: Document): boolean {
  const context = document.createElement('canvas').getContext('webgl2');
  const names = context?.getExtension('WEBGL_debug_renderer_info');
  if (!context || !names) return false;
  const isSoftware = SOFTWARE.test(String(context.getParameter(names.UNMASKED_RENDERER_WEBGL)));
  context.getExtension('WEBGL_lose_context')?.loseContext(); // a page may only have a few
  return isSoftware;
}
