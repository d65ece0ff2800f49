import type { HostRouter } from '../server/router';

// The page around the app's page. The bridge script recognises it by its address, and fills it with the host's panel
// and a frame in which the app runs.
const HTML = `<!doctype html>
<html lang="zh-Hant">
<head><meta charset="utf-8"><meta name="viewport" content="width=device-width, initial-scale=1"><title>Quillbay</title></head>
<body><script src="/__host/bridge.js"></script></body>
</html>
`;

/** Mounts the page that shows the app beside the host's panel. */
export function mount(router: HostRouter): void {
  router.get('/__host/frame', () => ({
    status: 200,
    bytes: Buffer.from(HTML),
    contentType: 'text/html; charset=utf-8',
  }));
}
