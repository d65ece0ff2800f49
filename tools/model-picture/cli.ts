import { existsSync, mkdirSync, readdirSync } from 'node:fs';
import { dirname, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import { exitWithError, readArguments, readSize, resultOrExit } from '../arguments';
import { chromiumPath } from '../chromium';
import { openStudio } from './studio';

// Usage: npm run model -- tools/stages/aircraft.ts [--out build/pictures/aircraft] [--size 1400x900] [--night]
//   [--set key=value]
// Saves pictures of the 3D objects that a stage module builds. The first comment in the module lists its settings.
const { values, positionals } = readArguments({
  allowPositionals: true,
  options: {
    out: { type: 'string', default: 'build/pictures/model' },
    size: { type: 'string', default: '1400x900' },
    night: { type: 'boolean', default: false },
    set: { type: 'string', multiple: true, default: [] },
  },
});
const [stage, ...more] = positionals;
if (!stage || !existsSync(stage)) {
  const known = readdirSync(resolve(import.meta.dirname, '../stages')).map((file) => `tools/stages/${file}`);
  exitWithError(`${stage ? `There is no ${stage}; name` : 'Name'} one of the stage modules: ${known.join(', ')}`);
}
if (more.length) exitWithError(`Only one stage at a time: use a separate command for ${more.join(', ')}`);
const size = resultOrExit(() => readSize(values.size));
resultOrExit(chromiumPath);

const query = new URLSearchParams(values.set.map((pair) => pair.split('=', 2) as [string, string]));
if (values.night) query.set('night', '1');
const address = JSON.stringify(`/@fs${pathToFileURL(resolve(stage)).pathname}`);
const { page, close } = await openStudio({
  script: `import { show } from '/tools/model-picture/page.ts';
    show(() => import(${address}), new URLSearchParams(location.search));`,
  size,
  query,
});
try {
  await page.waitForFunction(() => 'pictures' in window || 'failure' in window, undefined, { timeout: 240_000 });
  const failure = await page.evaluate(() => (window as unknown as { failure?: string }).failure);
  if (failure) {
    await close();
    exitWithError(`${stage} cannot be shown: ${failure}`);
  }
  const names = await page.evaluate(() => (window as unknown as { pictures: string[] }).pictures);
  mkdirSync(dirname(resolve(values.out)), { recursive: true });
  for (const name of names) {
    await page.evaluate((view) => (window as unknown as { draw(view: string): void }).draw(view), name);
    const path = `${values.out}-${name}.png`;
    await page.screenshot({ path });
    console.log(path);
  }
} finally {
  await close();
}
