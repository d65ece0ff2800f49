import { prepareData, preparePages } from './prepare';

// npm start: everything that the host serves, then the host. npm run dev: the same with pages from their sources.
await prepareData();
if (!process.argv.includes('--reload')) await preparePages();
await import('../host/main');
