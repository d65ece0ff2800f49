import type { HostRouter } from '../server/router';

// The bridge script recognises this page by its address, and adds the app's frame and the panel to it.
const HOST_PAGE_HTML = `<!doctype html>
<html lang="zh-Hant">
<head><meta charset="utf-8"><meta name="viewport" content="width=device-width, initial-scale=1"><title>Quillbay</title></head>
<body><script src="/__host/bridge.js"></script></body>
</html>
`;

/** Adds the host's page, which shows the app in a frame, and beside it the panel that controls the simulated phone. */
export function mount(router: HostRouter): void {
  router.get('/__host/frame', () => ({
    status: 200,
    bytes: Buffer.from(HOST_PAGE_HTML),
    contentType: 'text/html; charset=utf-8',
  }));
}
