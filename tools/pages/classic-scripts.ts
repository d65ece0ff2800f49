import { resolve } from 'node:path';
import { build, type Plugin } from 'vite';

/**
 * Scripts that must run before the first paint, or without any module at all. Pages name them as
 * <script src="/boot/NAME.js"></script>; each is one self-contained file built from its module.
 */
const CLASSIC_SCRIPTS = {
  appearance: 'runtime/page/page-appearance.boot.ts',
  'home-transition': 'runtime/page/home-transition.boot.ts',
  'scene-theme': 'scene/environment/scene-theme.boot.ts',
  'home-theme': 'home/shell/theme.boot.ts',
  watchdog: 'scene/start/boot-watchdog.boot.ts',
} as const;

/** A slow machine is no news to whoever waits for the pages: no tables of what the build spent its time on. */
export const QUIET_CHECKS = { bundlerTimings: false };

/** One self-contained script for a plain <script src>, built from a module. */
export async function bundleClassicScript(entry: string, name: string): Promise<string> {
  const result = await build({
    configFile: false,
    logLevel: 'warn',
    publicDir: false,
    build: {
      write: false,
      target: 'es2022',
      lib: { entry, formats: ['iife'], name },
      rolldownOptions: { checks: QUIET_CHECKS },
    },
  });
  const [output] = Array.isArray(result) ? result : [result];
  if (!output || !('output' in output)) throw new Error(`${name}: nothing was built`);
  return output.output[0].code;
}

export function classicScripts(sourceDir: string): Plugin {
  const bundle = (name: string) =>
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
        bundle(name).then((code) => {
          response.setHeader('Content-Type', 'text/javascript; charset=utf-8');
          response.end(code);
        }, next);
      });
    },
    async generateBundle() {
      for (const name of Object.keys(CLASSIC_SCRIPTS)) {
        this.emitFile({ type: 'asset', fileName: `boot/${name}.js`, source: await bundle(name) });
      }
    },
  };
}
