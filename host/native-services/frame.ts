import type { HostRouter } from '../server/router';

// The bridge script knows this page by its address and fills it: the host's strip, and a frame for the page.
const HTML = `<!doctype html>
<html lang="zh-Hant">
<head><meta charset="utf-8"><meta name="viewport" content="width=device-width, initial-scale=1"><title>Quillbay</title></head>
<body><script src="/__host/bridge.js"></script></body>
</html>
`;

/** The window in which the host shows the pages when its own strip is beside them. */
export function mount(router: HostRouter): void {
  router.get('/__host/frame', () => ({
    status: 200,
    bytes: Buffer.from(HTML),
    contentType: 'text/html; charset=utf-8',
  }));
}
