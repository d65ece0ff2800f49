// Plain JavaScript, because Node.js starts workers without the project's TypeScript loader.
import { parentPort } from 'node:worker_threads';
import runSynthesiser from 'espeak-ng';

// Requests are handled one after the other. This resolves when the reply to the latest one has been sent.
let lastReply = Promise.resolve();
parentPort.on('message', (request) => {
  lastReply = lastReply
    .then(() => speak(request))
    .catch((error) => ({ error: String(error?.message ?? error) }))
    .then((reply) => parentPort.postMessage(reply));
});

/**
 * Converts a text to speech. The text is passed as a file in the synthesiser's virtual file system. As an argument, it
 * could be taken for a command-line option.
 */
async function speak({ text, name, wordsPerMinute }) {
  const { FS } = await runSynthesiser({
    preRun: [(program) => program.FS.writeFile('text', text)],
    arguments: `-v ${name} -b 1 -s ${wordsPerMinute} -f text -w speech.wav -x --phonout phonemes`.split(' '),
  });
  return { wave: FS.readFile('speech.wav'), phonemes: FS.readFile('phonemes', { encoding: 'utf8' }) };
}
