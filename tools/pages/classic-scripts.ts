import { resolve } from 'node:path';
import { build, type Plugin } from 'vite';

/**
 * Scripts that must run before the first paint, or even if no module can be loaded. Pages include them as <script
 * src="/boot/NAME.js"></script>. Each is bundled into one file.
 */
const CLASSIC_SCRIPTS = {
  appearance: 'runtime/page/page-appearance.boot.ts',
  'home-transition': 'runtime/page/home-transition.boot.ts',
  'scene-theme': 'scene/environment/scene-theme.boot.ts',
  'home-theme': 'home/shell/theme.boot.ts',
  watchdog: 'scene/start/boot-watchdog.boot.ts',
} as const;

/** Turns off the bundler's warnings about slow build steps, which would appear on every slow computer. */
export const BUNDLER_CHECKS = { bundlerTimings: false };

/** Bundles a module into a single file for a plain <script src>. */
export async function bundleClassicScript(entry: string, name: string): Promise<string> {
  const result = await build({
    configFile: false,
    logLevel: 'warn',
    publicDir: false,
    build: {
      write: false,
      target: 'es2022',
      lib: { entry, formats: ['iife'], name },
      rolldownOptions: { checks: BUNDLER_CHECKS },
    },
  });
  const [output] = Array.isArray(result) ? result : [result];
  if (!output || !('output' in output)) throw new Error(`${name}: nothing was built`);
  return output.output[0].code;
}

export function classicScripts(sourceDir: string): Plugin {
  const bundleByName = (name: string) =>
    bundleClassicScript(
      resolve(sourceDir, CLASSIC_SCRIPTS[name as keyof typeof CLASSIC_SCRIPTS]),
      `boot_${name.replace(/\W/g, '_')}`,
    );

  return {
    name: 'classic-scripts',
    configureServer(server) {
      server.middlewares.use((request, response, next) => {
        const name = /^\/boot\/([\w-]+)\.js(\?|$)/.exec(request.url ?? '')?.[1];
        if (!name || !(name in CLASSIC_SCRIPTS)) return next();
        bundleByName(name).then((code) => {
          response.setHeader('Content-Type', 'text/javascript; charset=utf-8');
          response.end(code);
        }, next);
      });
    },
    async generateBundle() {
      for (const name of Object.keys(CLASSIC_SCRIPTS)) {
        this.emitFile({ type: 'asset', fileName: `boot/${name}.js`, source: await bundleByName(name) });
      }
    },
  };
}
