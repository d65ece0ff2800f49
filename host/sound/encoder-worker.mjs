// Plain JavaScript, because Node.js starts workers without the project's TypeScript loader.
import { parentPort } from 'node:worker_threads';
import { Mp3Encoder } from '@breezystack/lamejs';

parentPort.on('message', ({ pcm, rateHz, kbps }) => {
  const encoder = new Mp3Encoder(1, rateHz, kbps);
  parentPort.postMessage({
    mp3: Buffer.concat([encoder.encodeBuffer(pcm), encoder.flush()].map((part) => Buffer.from(part))),
  });
});
