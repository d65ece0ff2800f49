import { type ChildProcess, fork } from 'node:child_process';
import { availableParallelism, totalmem } from 'node:os';
import { join } from 'node:path';
import { withPreparationLock } from '../tools/preparation-lock.mjs';
import { type RunOptions, runSteps } from './lib/steps';
import { steps } from './steps';

const SCRIPT = join(import.meta.dirname, 'step-process.ts');
// bytes: twice what the largest step uses, to leave memory for everything else on the machine
const MEMORY_PER_STEP = 1.5e9;

export type StepRequest = { name: string; root: string; inputHash: string };
export type StepReply = { notes: string[]; error?: unknown };

/** Runs the steps whose inputs changed, in as many parallel processes as the machine has cores and memory for. */
export async function makeData(options: Pick<RunOptions, 'force' | 'only' | 'log'> = {}): Promise<void> {
  const maxParallel = Math.max(1, Math.min(availableParallelism(), Math.floor(totalmem() / MEMORY_PER_STEP)));
  const idle: ChildProcess[] = [];
  try {
    await withPreparationLock(() =>
      runSteps(steps, {
        ...options,
        maxParallel,
        async execute({ name }, { root, inputHash, note }) {
          // Reuses child processes, because each takes a second to start. They inherit this one's TypeScript loader.
          const child = idle.pop() ?? fork(SCRIPT, [String(process.pid)], { serialization: 'advanced' });
          const { notes, error } = await requestStep(child, { name, root, inputHash });
          idle.push(child);
          if (error) throw error;
          notes.forEach(note);
        },
      }),
    );
  } finally {
    for (const child of idle) child.disconnect();
  }
}

function requestStep(child: ChildProcess, request: StepRequest): Promise<StepReply> {
  return new Promise((resolve, reject) => {
    const rejectEarlyExit = (code: number | null, signal: string | null) =>
      reject(new Error(`its process ended early (${signal ?? code})`));
    child.once('exit', rejectEarlyExit);
    child.once('message', (reply) => {
      child.off('exit', rejectEarlyExit);
      resolve(reply as StepReply);
    });
    child.send(request);
  });
}
