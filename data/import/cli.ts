/*
 * Runs the import from the command line: it checks the arguments, chooses the subjects and hands
 * them to `importSubjects`, with one handler for failures in any of these steps.
 */
import { join } from 'node:path';
import { RECORDS } from '../lib/records';
import { REPOSITORY } from '../lib/sources';
import { importSubjects } from './importer';
import { subjects, subjectsOnRequest } from './subjects';

// Imports the open data in FOLDER into data/records: npm run import -- FOLDER [subject…].
const [from, ...names] = process.argv.slice(2);
const all = [...subjects, ...subjectsOnRequest];
const known = all.map((subject) => subject.name);
const unknown = names.find((name) => !known.includes(name));

try {
  if (!from) throw new Error(`Name the folder of the open data: npm run import -- FOLDER [${known.join(' ')}]`);
  if (unknown) throw new Error(`There is no subject "${unknown}"; there are ${known.join(', ')}.`);
  // Without names, those in `subjectsOnRequest` are left out. Named subjects keep the order of
  // `all`, not that of the arguments.
  const chosen = names.length ? all.filter(({ name }) => names.includes(name)) : subjects;
  await importSubjects(chosen, { from, to: join(REPOSITORY, RECORDS), log: console.log });
} catch (error) {
  console.error(`The records stay as they were: ${error instanceof Error ? error.message : error}`);
  // Unlike `process.exit`, this lets pending output finish.
  process.exitCode = 1;
}
