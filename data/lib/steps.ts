import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { dirname, join, relative } from 'node:path';
import type { AirportCode } from '../../app/src/core/capabilities';
import { REPOSITORY } from './sources';

/**
 * Generates one part of the data. `inputs` lists every file and folder, from the repository's root, that affects the
 * result. `SHARED_INPUTS` are added for every step.
 */
export type DataStep = {
  name: string;
  inputs: readonly string[];
  /** Names of the steps whose files this one reads. They must precede it in the list. */
  after?: readonly string[];
  run(output: StepOutput): void | Promise<void>;
};

export type StepOutput = {
  /** Writes a file that is served below /static/, for example `data/taoyuan-surroundings.json`. */
  writeStaticFile(path: string, content: Content): void;
  /**
   * Writes a file of an airport's map package, or of the package that all airports share. `apiPath` is the request path
   * for which the app returns this file, for example `/api/bus`. `engineRevision` is only set for the index of the
   * vehicle models, and is their revision. The package's manifest repeats it, so that the app notices if index and
   * manifest do not fit together.
   */
  writePackageFile(
    icao: PackageName,
    path: string,
    apiPath: string | null,
    content: Content,
    extras?: Pick<WrittenFile, 'engineRevision' | 'audio'>,
  ): void;
  /** Writes a file below build/host/, which only the desktop host and later steps read. */
  writeHostFile(path: string, content: Content): void;
  /** Adds a text, such as a count, to the line that the console shows for this step. */
  note(text: string): void;
};
/** Strings and bytes are written unchanged, everything else as compact ASCII JSON. */
export type Content = unknown;

export type PackageName = AirportCode | 'VEHICLES';
type WrittenFile = {
  path: string;
  bytes: number;
  sha256: string;
  icao?: PackageName;
  apiPath?: string;
  engineRevision?: string;
  /**
   * Set for sounds, which the package lists separately. `resource` is the address of the same sound on the server. Once
   * the package is installed, the app plays this file instead.
   */
  audio?: { id: string; resource?: string; mime: string };
};
type StepRecord = { inputs: string; files: WrittenFile[] };

const SHARED_INPUTS = ['data/lib', 'data/frames.ts', 'app/src/core/plan.ts'];
export const HOST_FILES = 'build/host';
const STEP_RECORDS = 'build/data-steps';

// The format version that the pages expect of each package.
const RENDERER_CONTRACTS: Record<PackageName, string> = {
  RCTP: 'airport-scene-v3',
  RCSS: 'airport-scene-v2',
  RCKH: 'airport-scene-v2',
  RCMQ: 'airport-scene-v2',
  VEHICLES: 'airport-vehicles-v1',
};

/** `root` is the folder that contains build/, `inputs` the hash of the step's input files. */
export type StepTask = { root: string; inputHash: string; note(text: string): void };

export type RunOptions = {
  root?: string;
  force?: boolean;
  /** Names of the steps to run. The others keep their current files. */
  only?: readonly string[];
  log?: (line: string) => void;
  /** Maximum number of steps that run in parallel. Defaults to 1. */
  maxParallel?: number;
  /** Runs one step. Defaults to `runStep`, which runs it in this process. */
  execute?: (step: DataStep, task: StepTask) => Promise<void>;
};

/**
 * Runs the steps whose inputs changed. If one fails, its previous files stay, and steps that don't depend on it still
 * run.
 */
export async function runSteps(steps: readonly DataStep[], options: RunOptions = {}): Promise<void> {
  const { root = REPOSITORY, force = false, only = [], log = () => {}, maxParallel = 1, execute = runStep } = options;
  const selected = steps.filter(({ name }) => !only.length || only.includes(name));
  const limit = createLimiter(maxParallel);
  const completions = new Map<string, Promise<void>>();
  let count = 0;
  for (const step of selected) {
    const prerequisites = Promise.all((step.after ?? []).map((name) => completions.get(name)));
    completions.set(
      step.name,
      prerequisites.then(() => limit(() => updateStep(step))),
    );
  }
  const outcomes = await Promise.allSettled(completions.values());
  writeManifests(
    root,
    steps.flatMap(({ name }) => readStepRecord(root, name) ?? []),
  );
  // steps that depend on a failed one reject with the same error
  const errors = [...new Set(outcomes.flatMap((end) => (end.status === 'rejected' ? [end.reason as Error] : [])))];
  if (errors.length > 1) throw new AggregateError(errors, errors.map(({ message }) => message).join('\n'));
  if (errors.length) throw errors[0];

  async function updateStep(step: DataStep): Promise<void> {
    const started = performance.now();
    const logStep = (text: string) =>
      log(`${String(++count).padStart(2)} of ${selected.length}  ${step.name}: ${text}`);
    try {
      const previous = readStepRecord(root, step.name);
      const inputHash = await hashInputs([...SHARED_INPUTS, ...step.inputs]);
      if (!force && previous?.inputs === inputHash && previous.files.every((file) => isIntact(root, file)))
        return logStep('up to date');
      const notes: string[] = [];
      await execute(step, { root, inputHash, note: (text) => notes.push(text) });
      const { files } = readStepRecord(root, step.name)!;
      const size = files.reduce((sum, file) => sum + file.bytes, 0) / 1e6;
      const seconds = (performance.now() - started) / 1000;
      logStep([`${files.length} files, ${size.toFixed(1)} MB in ${seconds.toFixed(1)} s`, ...notes].join('; '));
    } catch (cause) {
      logStep('failed');
      throw new Error(`${step.name}: ${cause instanceof Error ? cause.message : cause}`, { cause });
    }
  }
}

/** Limits how many async functions run at the same time. The others wait in the order of the calls. */
function createLimiter(max: number) {
  const waiting: (() => void)[] = [];
  let running = 0;
  return async (work: () => Promise<void>): Promise<void> => {
    if (running === max) await new Promise<void>((start) => waiting.push(start));
    else running++;
    try {
      await work();
    } finally {
      const next = waiting.shift();
      if (next) next();
      else running--;
    }
  };
}

/** Runs a step. Writes its files only after it has finished, and deletes those that it no longer makes. */
export async function runStep(step: DataStep, { root, inputHash, note }: StepTask): Promise<void> {
  const { output, contents, files } = collectOutput(note);
  await step.run(output);
  const previous = readStepRecord(root, step.name);
  for (const file of files) writeAtomically(join(root, file.path), contents.get(file.path)!);
  const newPaths = new Set(files.map((file) => file.path));
  for (const previousFile of previous?.files ?? [])
    if (!newPaths.has(previousFile.path)) rmSync(join(root, previousFile.path), { force: true });
  writeAtomically(stepRecordPath(root, step.name), JSON.stringify({ inputs: inputHash, files } satisfies StepRecord));
}

function collectOutput(note: (text: string) => void) {
  const contents = new Map<string, Buffer>();
  const files: WrittenFile[] = [];
  function add(path: string, content: Content, packageInfo: Partial<WrittenFile> = {}): void {
    if (contents.has(path)) throw new Error(`${path} is written twice`);
    const bytes = Buffer.isBuffer(content) ? content : Buffer.from(toText(content));
    contents.set(path, bytes);
    files.push({ path, bytes: bytes.length, sha256: sha256(bytes), ...packageInfo });
  }
  const output: StepOutput = {
    writeStaticFile: (path, content) => add(`build/static/${path}`, content),
    writePackageFile: (icao, path, apiPath, content, extras) =>
      add(`build/packages/${icao}/${path}`, content, { icao, ...(apiPath && { apiPath }), ...extras }),
    writeHostFile: (path, content) => add(`${HOST_FILES}/${path}`, content),
    note,
  };
  return { output, contents, files };
}

/** Writes each package's manifest, which lists its files for the installer. The version is a hash of the content. */
function writeManifests(root: string, records: readonly StepRecord[]): void {
  const packaged = records.flatMap((record) => record.files).filter((file) => file.icao);
  for (const icao of new Set(packaged.map((file) => file.icao!))) {
    const folder = `build/packages/${icao}/`;
    const packageFiles = packaged.filter((file) => file.icao === icao);
    const engineRevision = packageFiles.find((file) => file.engineRevision)?.engineRevision;
    const files = packageFiles
      .map(({ path, apiPath, bytes, sha256, audio }) => ({
        path: path.slice(folder.length),
        apiPath,
        bytes,
        sha256,
        audio,
      }))
      .sort((left, right) => (left.path < right.path ? -1 : 1));
    const rendererContract = RENDERER_CONTRACTS[icao];
    const packageVersion = `v1-${sha256(JSON.stringify([rendererContract, files])).slice(0, 16)}`;
    const text = JSON.stringify({ icao, packageVersion, rendererContract, engineRevision, files }, null, 1);
    const path = join(root, folder, 'manifest.json');
    if (!existsSync(path) || readFileSync(path, 'utf8') !== text) writeAtomically(path, text);
  }
}

function toText(content: unknown): string | Uint8Array {
  return typeof content === 'string' || content instanceof Uint8Array ? content : toAsciiJson(content);
}

/**
 * Escapes all non-ASCII characters. Browsers parse such JSON twice as fast, because a single Chinese character makes
 * them store the whole text with two bytes a character.
 */
export const toAsciiJson = (content: unknown): string =>
  JSON.stringify(content).replace(
    /[\u0080-\uffff]/g,
    (letter) => `\\u${letter.charCodeAt(0).toString(16).padStart(4, '0')}`,
  );

/** Writes to a temporary file and renames it, so that no process ever reads a partial file. */
function writeAtomically(path: string, content: string | Buffer): void {
  mkdirSync(dirname(path), { recursive: true });
  const temporaryPath = `${path}.${process.pid}.part`;
  try {
    writeFileSync(temporaryPath, content);
    renameSync(temporaryPath, path);
  } finally {
    rmSync(temporaryPath, { force: true }); // removes a partial file, for example when the disk is full
  }
}

async function hashInputs(inputs: readonly string[]): Promise<string> {
  const hash = createHash('sha256');
  for (const path of inputs.flatMap((input) => listNonTestFiles(join(REPOSITORY, input))).sort()) {
    // async, so that a slow disk does not block the process
    hash.update(`${relative(REPOSITORY, path)}\0`).update(await readFile(path));
  }
  return hash.digest('hex');
}

function listNonTestFiles(path: string): string[] {
  if (!existsSync(path)) throw new Error(`${relative(REPOSITORY, path)} is missing`);
  if (!statSync(path).isDirectory()) return path.endsWith('.test.ts') ? [] : [path];
  return readdirSync(path).flatMap((name) => listNonTestFiles(join(path, name)));
}

function readStepRecord(root: string, name: string): StepRecord | null {
  try {
    return JSON.parse(readFileSync(stepRecordPath(root, name), 'utf8')) as StepRecord;
  } catch {
    return null; // missing or incomplete: the step runs again
  }
}

function stepRecordPath(root: string, name: string): string {
  return join(root, STEP_RECORDS, `${name}.json`);
}

function isIntact(root: string, file: WrittenFile): boolean {
  const path = join(root, file.path);
  return existsSync(path) && statSync(path).size === file.bytes;
}

function sha256(content: string | Buffer): string {
  return createHash('sha256').update(content).digest('hex');
}
