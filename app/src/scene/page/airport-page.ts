/** The whole markup of an airport page. Every element that a feature of the page looks up stands here. */
export function renderAirportPage(icao: string): string {
  return `<!doctype html>
<html lang="zh-Hant">
  <head>
    <meta charset="utf-8" />
    <meta name="viewport" content="width=device-width, initial-scale=1, viewport-fit=cover" />
    <title>${icao}</title>
    <script vite-ignore src="/boot/appearance.js"></script>
    <script vite-ignore src="/boot/scene-theme.js"></script>
    <script vite-ignore src="/boot/watchdog.js"></script>
  </head>
  <body data-airport="${icao}">
    <script type="module" src="/app/src/scene/main.ts"></script>
  </body>
</html>
`;
}
