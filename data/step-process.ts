import { Worker } from 'node:worker_threads';
import { runStep } from './lib/steps';
import type { StepReply, StepRequest } from './step-processes';
import { steps } from './steps';

// Child process of step-processes.ts: runs steps on request, one at a time, and exits when the parent disconnects.
process.on('message', async ({ name, root, inputHash }: StepRequest) => {
  const reply: StepReply = { notes: [] };
  try {
    const step = steps.find((one) => one.name === name)!;
    await runStep(step, { root, inputHash, note: (text) => reply.notes.push(text) });
  } catch (error) {
    reply.error = error;
  }
  if (process.connected) process.send!(reply, () => {}); // the parent may have been killed meanwhile
});

// Ends this process when the parent is killed. Runs in a worker thread, because a step can block the main thread for
// minutes. Both conditions are needed: on Windows, `ppid` never changes, and in a container, an ended parent can stay
// in the process table, where `kill(parent, 0)` still finds it.
const watchParent = `
  const parent = ${process.argv[2]};
  setInterval(() => {
    try {
      if (process.ppid === parent && process.kill(parent, 0)) return;
    } catch {}
    process.kill(process.pid, 'SIGKILL');
  }, 500);`;
new Worker(watchParent, { eval: true, execArgv: [] }).unref();
