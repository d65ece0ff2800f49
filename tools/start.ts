import { prepareData, preparePages } from './prepare';

// npm start: everything that the host serves, then the host. npm run dev: the same with pages from their sources.
try {
  await prepareData();
  if (!process.argv.includes('--reload')) await preparePages();
} catch (error) {
  console.error(error);
  console.error('\nNot everything could be prepared; what was made before is used.');
}
await import('../host/main');
