import { readdirSync, readFileSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { parseSync } from 'vite';
import { expect, test } from 'vitest';

/** Exports without a caller, as "path name", and why they exist. */
const EXCEPTIONS: [RegExp, string][] = [
  [/^tools\/stages\/.* default$/, 'npm run model opens a stage by its path'],
  [/^tools\/missing-data.ts default$/, 'vitest calls it before the first test'],
  [/^tools\/model-picture\/page.ts show$/, 'the page that npm run model writes calls it'],
  [/^tools\/scene-faults\//, 'used only by the test in this folder'],
  [/^host\/native-services\/.* mount$/, 'the host loads all services in this folder'],
  [/ previewPausePov$/, 'for pages that play a sample of another sound; there is none yet'],
  [/ createNearbyAirportFinder$/, 'for the transport page, which does not show it yet'],
  [/ nationalTrainService$/, 'for the card of a train in a station, which does not show a departure yet'],
  [
    / (transportEntryTitle|roadRouteTarget|findTransportControl)$/,
    'part of a set of helpers that is exported as a whole',
  ],
  [/ (matchesFlightSearch|upcomingServices)$/, 'part of the functions that schedules offer to any list of flights'],
  [/ (baggageTrainBoxes|baggageTrainRevision)$/, 'part of the functions that describe a baggage train'],
  [/ showsLandingAirflow$/, 'checks a single aircraft; the page checks all at once'],
  [/ simulationCandidate$/, 'returns only the next flight of a new schedule; the page simulates the whole day'],
  [/airport-cards.ts bindAirportPhotos$/, 'exported together with the cards'],
];

const ROOT = resolve(import.meta.dirname, '..');
const isForTests = (path: string) => /\.(test|fixture|node)\.ts$/.test(path) || path.startsWith('tests/');
const countMentions = (text: string, name: string) =>
  text.match(new RegExp(`(?<![\\w$])${name}(?![\\w$])`, 'g'))?.length ?? 0;

/**
 * Returns "path name" of each export without a caller. An import in a test counts only if the module itself uses the
 * export, too. A type needs no import if its module uses it, or if it describes what the module makes.
 */
function unusedExports(sources: ReadonlyMap<string, string>): string[] {
  const modules = new Map(
    Array.from(sources, ([path, text]) => {
      const { staticImports, staticExports } = parseSync(path, text).module;
      return [path, { text, staticImports, exported: staticExports.flatMap(({ entries }) => entries) }] as const;
    }),
  );
  const importedNames = { byCode: new Set<string>(), byTests: new Set<string>() };
  const dynamicallyImported = new Set<string>();

  function resolveModule(importer: string, request: string) {
    const path = join(dirname(importer), request);
    return request.startsWith('.') ? [`${path}.ts`, `${path}/index.ts`].find((file) => modules.has(file)) : undefined;
  }

  function recordImport(importer: string, request: string, name: string, importers: Set<string>): void {
    const path = resolveModule(importer, request);
    if (!path) return;
    importers.add(`${path} ${name}`);
    for (const { exportName, moduleRequest } of modules.get(path)!.exported)
      if (exportName.kind === 'None') recordImport(path, moduleRequest!.value, name, importers); // export * from
  }

  for (const [path, { text, staticImports, exported }] of modules) {
    const importers = isForTests(path) ? importedNames.byTests : importedNames.byCode;
    for (const { moduleRequest, entries } of staticImports)
      for (const { importName } of entries)
        recordImport(path, moduleRequest.value, importName.name ?? 'default', importers);
    for (const { moduleRequest, importName } of exported)
      if (moduleRequest && importName.name) recordImport(path, moduleRequest.value, importName.name, importers);
    if (!isForTests(path))
      for (const [, request] of text.matchAll(/\bimport\(\s*'([^']+)'/g))
        dynamicallyImported.add(resolveModule(path, request) ?? '');
  }

  /**
   * A module that is imported dynamically may be passed on as a whole, so any mention of the name in other files
   * counts.
   */
  const isUsedDynamically = (path: string, name: string) =>
    dynamicallyImported.has(path) &&
    Array.from(sources).some(([other, text]) => other !== path && !isForTests(other) && countMentions(text, name));

  return Array.from(modules).flatMap(([path, { text, exported }]) =>
    exported
      .filter(({ exportName }) => !isForTests(path) && exportName.kind !== 'None')
      .map(({ exportName, moduleRequest, isType }) => {
        const name = exportName.name ?? 'default';
        const usedHere = !moduleRequest && countMentions(text, name) > 1;
        const isNeededType = isType && (usedHere || new RegExp(`type ${name} = .*typeof `).test(text));
        const isUsed =
          importedNames.byCode.has(`${path} ${name}`) ||
          isNeededType ||
          (usedHere && importedNames.byTests.has(`${path} ${name}`)) ||
          isUsedDynamically(path, name);
        return isUsed ? '' : `${path} ${name}`;
      })
      .filter(Boolean),
  );
}

test('every export has a caller outside tests', () => {
  const sources = new Map(
    ['app', 'host', 'data', 'tools', 'tests']
      .flatMap((folder) =>
        readdirSync(join(ROOT, folder), { recursive: true }).map((file) => join(folder, String(file))),
      )
      .concat('vite.config.ts')
      .filter((path) => path.endsWith('.ts'))
      .map((path) => [path, readFileSync(join(ROOT, path), 'utf8')]),
  );
  const found = unusedExports(sources);
  const unused = found.filter((name) => !EXCEPTIONS.some(([known]) => known.test(name)));
  expect(unused, 'exports without a caller').toEqual([]);
  const outdated = EXCEPTIONS.filter(([known]) => !found.some((name) => known.test(name)));
  expect(outdated, 'exceptions that are no longer needed').toEqual([]);
});

test('finds exports that are used only by a test, only by their own module, or not at all', () => {
  const sources = new Map([
    [
      'app/a.ts',
      `export const used = 1; export const tested = used; export const own = 2; export const sum = own + used;`,
    ],
    ['app/kit.ts', `export { used, sum } from './a'; export type Size = number;`],
    ['app/late.ts', `export const late = 1; export const never = 2;`],
    ['app/b.ts', `import { used } from './kit'; import('./late').then(({ late }) => late + used);`],
    ['app/a.test.ts', `import { tested, sum } from './a';`],
  ]);
  expect(unusedExports(sources)).toEqual([
    'app/a.ts tested',
    'app/a.ts own',
    'app/kit.ts sum',
    'app/kit.ts Size',
    'app/late.ts never',
  ]);
});
